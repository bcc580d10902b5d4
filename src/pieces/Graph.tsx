import { memo, useId, useLayoutEffect, useRef, type KeyboardEvent, type MouseEvent, type PointerEvent, type ReactNode } from "react";
import { IconButton } from "./buttons.tsx";
import { copyPicture, savePicture } from "./graphPicture.ts";
import { openMenu, type MenuEntries } from "./menus.tsx";
import { tell } from "./toasts.tsx";
import "./graph.css";

/** A box in the drawing, in pixels. */
export interface GraphNode {
    id: string;
    x: number;
    y: number;
    width: number;
    height: number;
    /** The text for screen readers. */
    label: string;
}

export interface GraphLine {
    /** In the syntax of an SVG path. */
    path: string;
    /** 1 if missing. */
    width?: number;
    /** Whether the line stands out from the others. */
    isOdd?: boolean;
}

export interface PlacedGraph<Node extends GraphNode = GraphNode> {
    width: number;
    height: number;
    nodes: Node[];
    lines: GraphLine[];
}

interface Props<Node extends GraphNode> {
    /** The drawing's name, also for files made from it. */
    label: string;
    graph: PlacedGraph<Node>;
    chosen: string | undefined;
    choose: (id: string) => void;
    /** Called for Enter and a double click. */
    open?: (id: string) => void;
    /** Draws a node as SVG, starting at 0, 0. Must always be the same function, or every change redraws everything. */
    draw: (node: Node, isChosen: boolean) => ReactNode;
    /** The context menu's entries for a node. They come before those for the whole drawing. */
    menu?: (id: string) => MenuEntries;
    /** Other parts of the drawing, as SVG. */
    more?: ReactNode;
}

interface View {
    x: number;
    y: number;
    zoom: number;
}

/** The last view of each drawing, so that a tab that is shown again shows the same part. */
const views = new WeakMap<object, View>();

const step = 1.25;
const [smallest, largest] = [0.05, 3];
/** At a smaller scale, texts are hard to read. A drawing that doesn't fit at this scale starts with a part of it. */
const legible = 0.85;

const directions: Partial<Record<string, [right: number, down: number]>> = {
    ArrowLeft: [-1, 0],
    ArrowRight: [1, 0],
    ArrowUp: [0, -1],
    ArrowDown: [0, 1],
};

/** Returns the nearest node in a direction. Nodes straight ahead count as nearer than those to the side. */
function neighbour<Node extends GraphNode>(nodes: Node[], from: Node, [right, down]: [number, number]): Node | undefined {
    let best: Node | undefined;
    let least = Infinity;
    for (const node of nodes) {
        const across = node.x + node.width / 2 - from.x - from.width / 2;
        const below = node.y + node.height / 2 - from.y - from.height / 2;
        const along = across * right + below * down;
        const cost = along + 3 * Math.abs(across * down + below * right);
        if (along > 1 && cost < least) {
            least = cost;
            best = node;
        }
    }
    return best;
}

interface DrawnProps<Node extends GraphNode> {
    node: Node;
    elementId: string;
    isChosen: boolean;
    draw: Props<Node>["draw"];
}

const Drawn = memo(function Drawn<Node extends GraphNode>({ node, elementId, isChosen, draw }: DrawnProps<Node>): ReactNode {
    return (
        <g
            id={elementId}
            role="img"
            aria-label={node.label}
            className="graph-node"
            data-node={node.id}
            data-chosen={isChosen || undefined}
            transform={`translate(${node.x} ${node.y})`}
        >
            {draw(node, isChosen)}
        </g>
    );
}) as <Node extends GraphNode>(props: DrawnProps<Node>) => ReactNode;

const Lines = memo(function Lines({ lines, head }: { lines: GraphLine[]; head: string }): ReactNode {
    return (
        <g className="graph-lines">
            {lines.map(({ path, width = 1, isOdd }, index) => (
                <path key={index} d={path} strokeWidth={width} markerEnd={`url(#${head})`} data-odd={isOdd || undefined} />
            ))}
        </g>
    );
});

const nodeAt = (event: MouseEvent): string | undefined => (event.target as Element).closest<SVGGElement>("[data-node]")?.dataset.node;
const failed = (error: Error): unknown => tell(`The picture could not be made: ${error.message}`, { failed: true });

/**
 * A drawing of boxes and lines that can be moved and zoomed with pointer, wheel and keys. Moving changes a single style and redraws
 * nothing.
 */
export function Graph<Node extends GraphNode>({ label, graph, chosen, choose, open, draw, menu, more }: Props<Node>): ReactNode {
    const box = useRef<HTMLDivElement>(null);
    const drawing = useRef<SVGSVGElement>(null);
    const prefix = useId();
    const { nodes, lines, width, height } = graph;
    const current = nodes.find(({ id }) => id === chosen);

    const viewNow = (): View => views.get(graph) ?? { x: 0, y: 0, zoom: 1 };
    const show = (view: View): void => {
        views.set(graph, view);
        drawing.current!.style.transform = `translate(${view.x}px, ${view.y}px) scale(${view.zoom})`;
    };
    const zoomAt = (left: number, top: number, factor: number): void => {
        const { x, y, zoom } = viewNow();
        const next = Math.max(smallest, Math.min(zoom * factor, largest));
        show({ x: left - ((left - x) / zoom) * next, y: top - ((top - y) / zoom) * next, zoom: next });
    };
    const zoomBy = (factor: number): void => zoomAt(box.current!.clientWidth / 2, box.current!.clientHeight / 2, factor);
    /** A drawing that fits is in its usual place, the top left. */
    const showAll = (): void => {
        const { clientWidth, clientHeight } = box.current!;
        const zoom = Math.max(smallest, Math.min(1, clientWidth / width, clientHeight / height));
        show({ x: 0, y: 0, zoom });
    };
    const showNode = (node: GraphNode, zoom: number): void => {
        const { clientWidth, clientHeight } = box.current!;
        // Centres the node, but doesn't scroll past the drawing's edge.
        const hold = (room: number, middle: number, all: number): number =>
            all * zoom <= room ? 0 : Math.min(0, Math.max(room / 2 - middle * zoom, room - all * zoom));
        show({
            x: hold(clientWidth, node.x + node.width / 2, width),
            y: hold(clientHeight, node.y + node.height / 2, height),
            zoom,
        });
    };
    const begin = (): void => {
        const before = views.get(graph);
        if (before) {
            show(before);
            return;
        }
        showAll();
        const first = current ?? nodes[0];
        if (viewNow().zoom < legible && first) {
            showNode(first, 1);
        }
    };
    // oxlint-disable-next-line react-hooks/exhaustive-deps -- once for each drawing
    useLayoutEffect(begin, [graph]);

    const isInView = ({ x, y, width: nodeWidth, height: nodeHeight }: GraphNode): boolean => {
        const { clientWidth, clientHeight } = box.current!;
        const view = viewNow();
        const [left, top] = [x * view.zoom + view.x, y * view.zoom + view.y];
        return left >= 0 && top >= 0 && left + nodeWidth * view.zoom <= clientWidth && top + nodeHeight * view.zoom <= clientHeight;
    };
    useLayoutEffect(() => {
        if (current && !isInView(current)) {
            showNode(current, viewNow().zoom);
        }
        // oxlint-disable-next-line react-hooks/exhaustive-deps -- only a new choice moves the drawing, never a new size of its region
    }, [chosen]);

    useLayoutEffect(() => {
        const element = box.current!;
        // React's wheel listeners are passive, so they couldn't stop the page from zooming.
        const wheel = (event: WheelEvent): void => {
            event.preventDefault();
            const { left, top } = element.getBoundingClientRect();
            if (event.ctrlKey || event.metaKey) {
                zoomAt(event.clientX - left, event.clientY - top, Math.exp(-event.deltaY / 300));
            } else {
                const { x, y, zoom } = viewNow();
                const [across, down] = event.shiftKey && event.deltaX === 0 ? [event.deltaY, 0] : [event.deltaX, event.deltaY];
                show({ x: x - across, y: y - down, zoom });
            }
        };
        element.addEventListener("wheel", wheel, { passive: false });
        return () => element.removeEventListener("wheel", wheel);
        // oxlint-disable-next-line react-hooks/exhaustive-deps -- what it calls depends on the drawing only
    }, [graph]);

    const drag = (down: PointerEvent<HTMLDivElement>): void => {
        if (down.button !== 0) {
            return;
        }
        const { x, y, zoom } = viewNow();
        const element = down.currentTarget;
        const ended = new AbortController();
        const { signal } = ended;
        element.addEventListener(
            "pointermove",
            (event: globalThis.PointerEvent) => {
                const [across, below] = [event.clientX - down.clientX, event.clientY - down.clientY];
                // The pointer always moves a little during a click, and the click has to reach its node.
                if (element.hasPointerCapture(down.pointerId) || Math.abs(across) + Math.abs(below) > 4) {
                    element.setPointerCapture(down.pointerId);
                    show({ x: x + across, y: y + below, zoom });
                }
            },
            { signal },
        );
        const end = (): void => ended.abort();
        element.addEventListener("pointerup", end, { signal });
        element.addEventListener("pointercancel", end, { signal });
    };

    const press = (event: KeyboardEvent): void => {
        if (event.ctrlKey || event.altKey || event.metaKey) {
            return;
        }
        const direction = directions[event.key];
        const others: Partial<Record<string, () => void>> = {
            "+": () => zoomBy(step),
            "-": () => zoomBy(1 / step),
            "0": showAll,
            Enter: () => chosen !== undefined && open?.(chosen),
        };
        const next = direction && (current ? neighbour(nodes, current, direction) : nodes[0]);
        if (direction || others[event.key]) {
            event.preventDefault();
            others[event.key]?.();
            if (next) {
                choose(next.id);
            }
        }
    };

    const offer = (event: MouseEvent): void => {
        const pointed = nodeAt(event) ?? chosen;
        if (pointed !== undefined) {
            choose(pointed);
        }
        openMenu(event, [
            ...(pointed !== undefined && menu ? [...menu(pointed), null] : []),
            { label: "Larger", icon: "add", keys: "+", run: () => zoomBy(step) },
            { label: "Smaller", icon: "less", keys: "−", run: () => zoomBy(1 / step) },
            { label: "Show all", keys: "0", run: showAll },
            null,
            {
                label: "Copy as a picture",
                icon: "copy",
                run: () => void copyPicture(drawing.current!).then(() => tell("Picture copied to the clipboard."), failed),
            },
            { label: "Save as a picture", icon: "export", run: () => void savePicture(drawing.current!, label).catch(failed) },
        ]);
    };

    return (
        <div className="graph">
            <div
                ref={box}
                className="graph-view"
                role="application"
                aria-roledescription="drawing"
                aria-label={label}
                aria-activedescendant={chosen === undefined ? undefined : `${prefix}${chosen}`}
                tabIndex={0}
                data-focus
                onPointerDown={drag}
                onKeyDown={press}
                onClick={(event) => {
                    const id = nodeAt(event);
                    if (id !== undefined) {
                        choose(id);
                    }
                }}
                onDoubleClick={(event) => {
                    const id = nodeAt(event);
                    if (id !== undefined) {
                        open?.(id);
                    }
                }}
                onContextMenu={offer}
            >
                <svg ref={drawing} width={width} height={height} viewBox={`0 0 ${width} ${height}`}>
                    <defs>
                        <marker
                            id={`${prefix}head`}
                            viewBox="0 0 7 12"
                            refX="6"
                            refY="6"
                            markerWidth="7"
                            markerHeight="12"
                            markerUnits="userSpaceOnUse"
                            orient="auto"
                        >
                            <path className="graph-head" d="M0 0L7 6L0 12z" />
                        </marker>
                    </defs>
                    {more}
                    <Lines lines={lines} head={`${prefix}head`} />
                    {nodes.map((node) => (
                        <Drawn key={node.id} node={node} elementId={`${prefix}${node.id}`} isChosen={node.id === chosen} draw={draw} />
                    ))}
                </svg>
            </div>
            <div className="graph-tools">
                <IconButton icon="less" label="Smaller (−)" onClick={() => zoomBy(1 / step)} />
                <IconButton icon="add" label="Larger (+)" onClick={() => zoomBy(step)} />
                <IconButton icon="larger" label="Show all (0)" onClick={showAll} />
            </div>
        </div>
    );
}
