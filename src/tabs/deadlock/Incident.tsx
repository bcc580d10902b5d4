/*
 * Draws one incident as a graph: a summary, three columns of sessions and resources, arrows
 * between them, and any warnings. The height of the region decides whether sessions are folded and
 * how many lines their statements get. The boxes are laid out by the browser first; only then are
 * the arrows computed from the rendered elements, kept in state and drawn in a second render.
 */
import { useLayoutEffect, useRef, useState, type ReactNode } from "react";
import type { DeadlockPicture, PictureNode } from "../../deadlock/picture.ts";
import type { PictureSession } from "../../deadlock/pictureSession.ts";
import { Icon } from "../../pieces/Icon.tsx";
import { arrowsIn, type Arrow } from "./arrows.ts";
import { Resource } from "./Resource.tsx";
import { FoldedSession, Session } from "./Session.tsx";

/** In pixels: the height of a session with the resource below it, and the space above and below all of them. */
const unfoldedHeight = 250;
/** The height of a folded session without the lines of its statement, and the height of such a line. */
const foldedHeight = 96;
const lineHeight = 17;
const restHeight = 54;

/**
 * Tells the two kinds of node apart by a property, so a resource must never get a "label".
 */
const isSession = (node: PictureNode): node is PictureSession => "label" in node;

function Arrows({ arrows }: { arrows: Arrow[] }): ReactNode {
    return (
        <svg className="arrows" aria-hidden="true">
            {arrows.map(({ line, head, isInCycle }, index) => (
                <g key={index} className={isInCycle ? "in-cycle" : undefined}>
                    <path d={line} />
                    <path className="arrow-head" d={head} />
                </g>
            ))}
        </svg>
    );
}

interface Props {
    picture: DeadlockPicture;
    isOneOfMany: boolean;
    /** The height of the region that shows the picture, in pixels. */
    height: number;
}

export function Incident({ picture, isOneOfMany, height }: Props): ReactNode {
    const { index, summary, left, middle, right, locks, warnings } = picture;
    // Sessions are folded if they don't fit the region with all their details.
    const rows = Math.max(left.filter(isSession).length, right.filter(isSession).length);
    // The fuller side column decides. With 3 sessions in 700 pixels, 3 * 250 + 54 = 804 is too
    // much, so they are folded. A single row is never folded, as the region can scroll.
    const isFolded = rows > 1 && rows * unfoldedHeight + restHeight > height;
    // Shares the height among the rows: for 3 rows in 700 pixels, (700 - 54) / 3 is about 215,
    // less 96 leaves 119, which holds 7 lines of 17 pixels. At least one line remains, however low
    // the region is.
    const statementLines = Math.max(1, Math.floor(((height - restHeight) / rows - foldedHeight) / lineHeight));

    const graph = useRef<HTMLDivElement>(null);
    const [arrows, setArrows] = useState<Arrow[]>([]);
    // Arrows depend on where the boxes end up, so they are measured after layout and again
    // whenever the graph or a box changes its size. Folding swaps the component and with it the
    // box elements, so isFolded must be a dependency: otherwise the observer would keep watching
    // removed elements.
    useLayoutEffect(() => {
        const draw = (): void => setArrows(arrowsIn(graph.current!, picture));
        draw();
        const observer = new ResizeObserver(draw);
        observer.observe(graph.current!);
        graph.current!.querySelectorAll("[data-box]").forEach((box) => observer.observe(box));
        return () => observer.disconnect();
    }, [picture, isFolded]);

    const Box = isFolded ? FoldedSession : Session;
    // Locks are matched by object identity, so the session of a lock must be the very object that
    // is in a column, not an equal copy.
    const drawNode = (node: PictureNode): ReactNode =>
        isSession(node) ? (
            <Box key={node.key} session={node} locks={locks.filter(({ session }) => session === node)} />
        ) : (
            <Resource key={node.key} resource={node} />
        );
    return (
        <>
            <h2 className="incident-summary" aria-live="polite" aria-atomic="true">
                {isOneOfMany && <span className="only-spoken">Incident {index + 1}: </span>}
                {summary}
            </h2>
            <div
                className="wait-graph"
                key={index}
                data-folded={isFolded}
                style={{ "--statement-lines": statementLines } as object}
                ref={graph}
            >
                <Arrows arrows={arrows} />
                <div className="graph-side">{left.map(drawNode)}</div>
                <div className="graph-middle">{middle.map(drawNode)}</div>
                <div className="graph-side">{right.map(drawNode)}</div>
            </div>
            {warnings.length > 0 && (
                <ul className="incident-warnings" aria-label="Warnings">
                    {warnings.map((warning, index) => (
                        <li key={index}>
                            <Icon name="warning" />
                            {warning}
                        </li>
                    ))}
                </ul>
            )}
        </>
    );
}
