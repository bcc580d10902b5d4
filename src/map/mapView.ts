// The map's picture, which a worker draws. While the map is dragged or zoomed, the latest picture is moved along until a new one arrives.
import type { GridModel } from "../grid/gridModel.ts";
import type { View } from "./drawing.ts";
import type { Drawing, FromMap, Look, ToMap } from "./mapMessages.ts";
import type { ShapeMap } from "./shapeMap.ts";
import { fitted, zoomed } from "./views.ts";

/** More rows would use too much of the window's memory, and so many shapes can't be distinguished anyway. */
export const MOST_ON_MAP = 200_000;
const rowsAtOnce = 5000;
/** The round trip takes longer than reading the rows, so small blocks are requested in parallel. */
const blocksAtOnce = 4;
/** The shape's text is only requested after the active row has stayed the same for this long (ms). */
const patience = 120;
/** If the pointer has moved less than this (pixels), it is a click. */
const still = 4;
const keyStep = 80;
export const ZOOM_STEP = 1.5;

const arrows: Partial<Record<string, [right: number, down: number]>> = {
    ArrowLeft: [-1, 0],
    ArrowRight: [1, 0],
    ArrowUp: [0, -1],
    ArrowDown: [0, 1],
};

function lookNow(): Look {
    const style = getComputedStyle(document.documentElement);
    const colour = (name: string): string => style.getPropertyValue(`--${name}`).trim();
    return {
        background: colour("background"),
        land: colour("chrome"),
        coast: colour("edge"),
        border: `${colour("edge")}66`,
        accent: colour("accent"),
        text: colour("text"),
        font: `${12 * devicePixelRatio}px ${getComputedStyle(document.body).fontFamily}`,
    };
}

/** Draws a grid's map into an element, until it is removed. */
export class MapView {
    private readonly grid: GridModel;
    private readonly map: ShapeMap;
    private readonly host: HTMLElement;
    /** The canvas of an earlier view shows its last picture until there is a new one. */
    private readonly canvas: HTMLCanvasElement;
    private readonly worker = new Worker(new URL("./mapWorker.ts", import.meta.url), { type: "module", name: "map" });
    private readonly ended = new AbortController();
    private readonly watcher: ResizeObserver;
    private size = { width: 0, height: 0 };
    private readonly declared: Promise<number | undefined> | undefined;
    /** The part of the map that the current picture shows. */
    private drawn: View | undefined;
    /** The part of the map that was last requested. */
    private asked: View | undefined;
    private isDrawing = false;
    /** Whether something has changed since the last request. */
    private isStale = false;
    private reveal: number | undefined;
    /** The grid's edition whose rows the worker has. */
    private edition = -1;
    private given = 0;
    /** Nothing is drawn until the worker has this many rows. */
    private awaited: number;
    private isFeeding = false;
    private hasBegun = false;
    private activeRow = -1;
    private timer: ReturnType<typeof setTimeout> | undefined;

    public constructor(host: HTMLElement, grid: GridModel, map: ShapeMap) {
        this.host = host;
        this.grid = grid;
        this.map = map;
        this.canvas = host.querySelector("canvas") ?? host.appendChild(document.createElement("canvas"));
        this.awaited = map.standing?.rows ?? 1;
        // The map also works without the declared SRID, so an error is ignored.
        this.declared = grid.source.sridOf?.(map.column).catch(() => undefined);
        this.worker.addEventListener("message", ({ data }: MessageEvent<FromMap>) => this.hear(data));
        this.worker.addEventListener("error", ({ message }) =>
            map.change({ problem: `The map has stopped: ${message || "out of memory"}.` }),
        );
        this.watcher = new ResizeObserver(([entry]) => {
            const { width, height } = entry!.contentRect;
            this.size = { width: Math.round(width), height: Math.round(height) };
            this.draw();
        });
        this.watcher.observe(host);
        const { signal } = this.ended;
        signal.addEventListener(
            "abort",
            grid.subscribe((_from, _to, isOnlyValues) => isOnlyValues || this.follow()),
        );
        host.addEventListener("pointerdown", (event) => this.drag(event), { signal });
        host.addEventListener("keydown", (event) => this.press(event), { signal });
        const zoom = (event: MouseEvent, factor: number): void => {
            event.preventDefault();
            const { left, top } = host.getBoundingClientRect();
            this.zoomAt(event.clientX - left, event.clientY - top, factor);
        };
        host.addEventListener("dblclick", (event) => zoom(event, 2), { signal });
        host.addEventListener("wheel", (event) => zoom(event, Math.exp(-event.deltaY / 400)), { passive: false, signal });
        this.follow();
    }

    /** Removes the map. Its last picture stays until another view replaces it. */
    public remove(): void {
        this.ended.abort();
        this.watcher.disconnect();
        clearTimeout(this.timer);
        this.worker.terminate();
    }

    public readAs(choice: number | undefined): void {
        this.tell({ is: "choice", choice });
        this.showAll();
    }

    public showAll(): void {
        this.map.view = undefined;
        this.draw();
    }

    public zoomBy(factor: number): void {
        this.zoomAt(this.size.width / 2, this.size.height / 2, factor);
    }

    /** Draws the map again with all changes. */
    public draw(): void {
        const { width, height } = this.size;
        this.isStale = true;
        const hasRows = this.given >= Math.min(this.awaited, this.grid.savedRowCount);
        if (this.isDrawing || !this.hasBegun || !hasRows || width === 0 || height === 0) {
            return;
        }
        this.isDrawing = true;
        this.isStale = false;
        const { reveal } = this;
        this.reveal = undefined;
        this.asked = this.map.view;
        const drawing: Drawing = {
            width,
            height,
            ratio: devicePixelRatio,
            look: lookNow(),
            // Selecting an entire column doesn't highlight any rows.
            chosen: this.grid.selection.meant.flatMap(({ top, bottom }) => (bottom === Infinity ? [] : [[top, bottom]])),
            ...(this.map.view && { view: this.map.view }),
            ...(reveal !== undefined && { reveal }),
        };
        this.tell({ is: "draw", drawing });
    }

    private tell(message: ToMap): void {
        this.worker.postMessage(message);
    }

    private hear(message: FromMap): void {
        switch (message.is) {
            case "drawn":
                this.isDrawing = false;
                this.put(message.picture, message.view);
                if (this.isStale) {
                    this.draw();
                }
                break;
            case "standing":
                this.map.change({ standing: message.standing });
                this.draw();
                break;
            case "picked":
                // If the rows have been reordered in the meantime, the number belongs to another row.
                if (message.row !== undefined && this.edition === this.grid.edition) {
                    // Set first, because the row is already visible and needn't be revealed.
                    this.activeRow = message.row;
                    this.grid.choose({ row: message.row, column: this.grid.selection.active.column }, "row", "new");
                    this.learnText();
                }
                break;
            case "wkt":
                this.map.change({ wkt: message });
                break;
            case "failed":
                this.isDrawing = false;
                this.map.change({ problem: `The map could not be drawn: ${message.why}` });
        }
    }

    private put(picture: ImageBitmap, view: View): void {
        const { canvas, map } = this;
        Object.assign(canvas, { width: picture.width, height: picture.height });
        canvas.style.width = `${picture.width / devicePixelRatio}px`;
        canvas.getContext("bitmaprenderer")!.transferFromImageBitmap(picture);
        // The worker may have moved the view to reveal a row.
        if (map.view && map.view === this.asked) {
            map.view = view;
        }
        this.drawn = view;
        this.move();
    }

    /** Moves and scales the latest picture to match the current view. */
    private move(): void {
        const { drawn, map } = this;
        const view = map.view ?? drawn;
        if (view && drawn) {
            const [left, top] = [(drawn.x - view.x) * view.scale, (drawn.y - view.y) * view.scale];
            this.canvas.style.transform = `translate(${left}px, ${top}px) scale(${view.scale / drawn.scale})`;
        }
    }

    private show(view: View): void {
        this.map.view = view;
        this.awaited = 1;
        this.move();
        this.draw();
    }

    private get viewNow(): View {
        return this.map.view ?? this.drawn ?? fitted({ left: 0, right: -1, top: 0, bottom: -1 }, this.size.width, this.size.height);
    }

    private zoomAt(left: number, top: number, factor: number): void {
        this.show(zoomed(this.viewNow, left, top, factor));
    }

    private drag(down: PointerEvent): void {
        if (down.button !== 0) {
            return;
        }
        const { host } = this;
        const start = this.viewNow;
        const ended = new AbortController();
        const { signal } = ended;
        let isClick = true;
        host.setPointerCapture(down.pointerId);
        host.addEventListener(
            "pointermove",
            ({ clientX, clientY }) => {
                const [right, below] = [clientX - down.clientX, clientY - down.clientY];
                isClick &&= Math.abs(right) + Math.abs(below) < still;
                if (!isClick) {
                    this.show({ ...start, x: start.x - right / start.scale, y: start.y - below / start.scale });
                }
            },
            { signal },
        );
        host.addEventListener(
            "lostpointercapture",
            () => {
                ended.abort();
                if (isClick) {
                    const { left, top } = host.getBoundingClientRect();
                    const { x, y, scale } = start;
                    this.tell({
                        is: "pick",
                        x: x + (down.clientX - left) / scale,
                        y: y + (down.clientY - top) / scale,
                        slack: 6 / scale,
                    });
                }
            },
            { signal },
        );
    }

    private press(event: KeyboardEvent): void {
        if (event.ctrlKey || event.altKey || event.metaKey) {
            return;
        }
        const arrow = arrows[event.key];
        const others: Partial<Record<string, () => void>> = {
            "+": () => this.zoomBy(ZOOM_STEP),
            "-": () => this.zoomBy(1 / ZOOM_STEP),
            "0": () => this.showAll(),
        };
        if (arrow || others[event.key]) {
            event.preventDefault();
            others[event.key]?.();
        }
        if (arrow) {
            const { x, y, scale } = this.viewNow;
            this.show({ scale, x: x + (arrow[0] * keyStep) / scale, y: y + (arrow[1] * keyStep) / scale });
        }
    }

    /** Applies changes from the grid: its rows, their order, or the selection. */
    private follow(): void {
        const { row } = this.grid.selection.active;
        if (row !== this.activeRow) {
            this.reveal = this.activeRow === -1 ? undefined : row;
            this.activeRow = row;
            this.learnText();
        }
        this.draw();
        void this.feed();
    }

    /** Sends the worker the rows that it doesn't have yet. */
    private async feed(): Promise<void> {
        if (this.isFeeding) {
            return;
        }
        this.isFeeding = true;
        const { grid, map } = this;
        const { signal } = this.ended;
        let atOnce = 1;
        try {
            while (!signal.aborted && (this.edition !== grid.edition || this.given < Math.min(grid.savedRowCount, MOST_ON_MAP))) {
                if (this.edition !== grid.edition) {
                    await this.begin();
                }
                const { edition } = grid;
                const end = Math.min(grid.savedRowCount, MOST_ON_MAP);
                const starts = Array.from({ length: atOnce }, (_, at) => this.given + at * rowsAtOnce).filter((first) => first < end);
                const blocks = await Promise.all(starts.map((first) => this.read(first, Math.min(rowsAtOnce, end - first))));
                if (signal.aborted || edition !== grid.edition) {
                    continue;
                }
                const before = this.given;
                for (const [at, block] of blocks.entries()) {
                    // A block with long values may contain fewer rows than requested. The following blocks then no longer match.
                    if (starts[at] === this.given) {
                        this.tell({ is: "rows", ...block });
                        this.given += block.labels.length;
                    }
                }
                atOnce = blocks.every(({ labels }) => labels.length === rowsAtOnce) ? blocksAtOnce : 1;
                if (this.given === before) {
                    break;
                }
            }
        } catch (error) {
            if (!signal.aborted) {
                map.change({ problem: `The shapes could not be read: ${(error as Error).message}` });
            }
        } finally {
            this.isFeeding = false;
            this.awaited = 1;
        }
    }

    private async read(first: number, count: number): Promise<Omit<ToMap & { is: "rows" }, "is">> {
        const { column, labels } = this.map;
        const { shownRows } = this.grid;
        const [values, named] = await Promise.all([
            shownRows.column!(column, first, count),
            labels === undefined ? undefined : shownRows.rows(first, count, labels, labels + 1),
        ]);
        return { values, labels: values.lengths.map((_, at) => named?.rows[at]?.[0] ?? null) };
    }

    private async begin(): Promise<void> {
        const { grid, map } = this;
        const { engine, columns } = grid.source;
        const { type, kind } = columns[map.column]!;
        this.edition = grid.edition;
        this.given = 0;
        // Another row may have come to the place of the active one.
        map.change({ wkt: undefined });
        const srid = await this.declared;
        this.tell({
            is: "source",
            source: { engine: engine!, type, kind, ...(srid && { srid }), ...(map.choice && { choice: map.choice }) },
        });
        this.hasBegun = true;
        map.change({ problem: undefined });
        this.draw();
        this.learnText();
    }

    /** Requests the exact text of the shape in the active row. */
    private learnText(): void {
        clearTimeout(this.timer);
        this.timer = setTimeout(async () => {
            const { grid, map, activeRow: row, edition } = this;
            const read = row < grid.savedRowCount ? grid.shownRows.column!(map.column, row, 1) : undefined;
            const values = await read?.catch((error: Error) => error);
            if (row !== this.activeRow || edition !== this.edition || !this.hasBegun || this.ended.signal.aborted) {
                return;
            }
            if (values instanceof Error) {
                map.change({ wkt: { row, why: values.message } });
            } else if (typeof values?.lengths[0] === "number") {
                this.tell({ is: "wkt", row, values });
            } else {
                map.change({ wkt: { row } });
            }
        }, patience);
    }
}
