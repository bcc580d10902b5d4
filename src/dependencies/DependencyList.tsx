/*
 * Shows the dependencies around a central object as up to two tables, one for each direction, that
 * act as a single list. The chosen line is owned by the parent: clicks and keys only report a
 * choice through `choose`, and the new props then move the highlight. An effect keeps the
 * highlighted row in view.
 */
import { useEffect, useRef, type KeyboardEvent, type MouseEvent, type ReactNode } from "react";
import type { DependencyGraph } from "../../backend/dependencies/dependencyTypes.ts";
import { Icon } from "../pieces/Icon.tsx";
import { rowByKey } from "../pieces/rowByKey.ts";
import { Badge } from "../pieces/Signs.tsx";
import { listed, type ListedDependency } from "./neighbourhood.ts";

interface Props {
    graph: DependencyGraph;
    centre: number;
    steps: number;
    nameOf: (object: number) => string;
    /** Lines are numbered across both tables. An object that was chosen in the picker has no line yet. */
    chosen: { object: number; line?: number };
    choose: (object: number, line: number) => void;
    open: (object: number) => void;
    offer: (event: MouseEvent, object: number) => void;
}

export function DependencyList({ graph, centre, steps, nameOf, chosen: choice, choose, open, offer }: Props): ReactNode {
    const region = useRef<HTMLDivElement>(null);
    // A direction without dependencies gets no table.
    const tables = [
        { title: `What needs ${nameOf(centre)}`, lines: listed(graph, centre, "needs it", steps) },
        { title: `What ${nameOf(centre)} needs`, lines: listed(graph, centre, "is needed", steps) },
    ].filter(({ lines }) => lines.length > 0);
    // The position in this array is the line number: after three lines in the first table, the
    // second begins at 3. It holds the same objects as the tables, which is why `indexOf` finds
    // them when rendering.
    const all = tables.flatMap(({ lines }) => lines);
    // Without a line, the first row of the object is taken. If it has none, `findIndex` gives -1,
    // which becomes 0.
    const chosen = Math.max(0, choice.line ?? all.findIndex(({ object }) => object === choice.object));
    // Runs after rendering, when the new row already carries `aria-selected`. "nearest" leaves a
    // row that is already visible where it is.
    useEffect(() => {
        region.current!.querySelector('[aria-selected="true"]')?.scrollIntoView({ block: "nearest" });
    }, [chosen]);
    const press = (event: KeyboardEvent): void => {
        const next = rowByKey(event, chosen, all.length);
        // Zero is a valid line, hence the comparison with undefined.
        if (next !== undefined) {
            choose(all[next]!.object, next);
        } else if (event.key === "Enter" && !event.ctrlKey && !event.altKey && !event.metaKey && all[chosen]) {
            // The condition above also covers an empty list, where `chosen` is 0 but no such line
            // exists.
            open(all[chosen].object);
        }
    };
    // An object can appear on several lines, so the line serves as key and selection, not the
    // object. Each level indents by 20 pixels: level 2 gives 52.
    const row = ({ object, level, dependency, told }: ListedDependency, line: number): ReactNode => (
        <tr
            key={line}
            aria-selected={line === chosen}
            onClick={() => choose(object, line)}
            onDoubleClick={() => open(object)}
            onContextMenu={(event) => {
                // Chosen first, so that the highlight belongs to the object the offer is about.
                choose(object, line);
                offer(event, object);
            }}
        >
            <td style={{ paddingLeft: 12 + 20 * level }}>
                {level > 0 && <Icon name="below" />}
                {nameOf(object)}
                {object === centre && <Badge kind="pending">Circle</Badge>}
                {told && object !== centre && <small> see {told}</small>}
            </td>
            <td>{graph.objects[object]!.kind}</td>
            <td>
                {dependency.because}
                {dependency.namesIt && ` ${nameOf(dependency.to)}`}
            </td>
        </tr>
    );
    // The container takes the focus for both tables, so one key handler can move across them.
    return (
        <div className="dependency-list" ref={region} tabIndex={0} data-focus onKeyDown={press}>
            {tables.map(({ title, lines }) => (
                <table key={title} role="grid" aria-label={title}>
                    <thead>
                        <tr>
                            <th>{title}</th>
                            <th>Kind</th>
                            <th>Because</th>
                        </tr>
                    </thead>
                    <tbody>{lines.map((line) => row(line, all.indexOf(line)))}</tbody>
                </table>
            ))}
        </div>
    );
}
