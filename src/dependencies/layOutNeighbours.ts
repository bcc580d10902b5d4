/*
 * Turns a neighbourhood into boxes and curves with fixed coordinates. Each step gets a column, and
 * columns are filled from the centre outwards, because the order within one depends on the heights
 * in the column before it. The heights are those of the boxes' middles, shared by the placing of
 * the boxes and the drawing of the lines.
 */
import type { ObjectName } from "../../backend/metaInfo/schemaModel.ts";
import type { GraphLine, GraphNode, PlacedGraph } from "../pieces/Graph.tsx";
import type { Neighbour, Neighbourhood } from "./neighbourhood.ts";
import { groupBy } from "../utils/groupBy.ts";

export interface ObjectNode extends GraphNode, Neighbour {
    name: string;
    kind: ObjectName["kind"];
}

const [width, height] = [178, 44];
const [between, below] = [40, 16];
const edge = 12;
/** The space for the headings of the two sides. */
const headHeight = 28;

export interface PlacedNeighbours extends PlacedGraph<ObjectNode> {
    heads: { x: number; text: string }[];
}

/** Puts the object in the middle, the objects that it needs in columns to its left, and the objects that need it to its right. */
export function layOutNeighbours(
    { neighbours, dependencies }: Neighbourhood,
    objects: readonly ObjectName[],
    nameOf: (object: ObjectName) => string,
): PlacedNeighbours {
    // The centre has step 0, so this is 0 or negative, and the list is never empty.
    const first = Math.min(...neighbours.map(({ step }) => step));
    const columns = groupBy(neighbours, ({ step }) => step);
    const tallest = Math.max(...[...columns.values()].map((column) => column.length));
    // All columns are centred on this height. With three boxes in the tallest one it is 28 + 12 +
    // (3 * 60 - 16) / 2 = 122, and the boxes' middles are at 62, 122 and 182.
    const middle = headHeight + edge + (tallest * (height + below) - below) / 2;
    const heights = new Map<number, number>();
    const linked = (one: number, other: number): boolean =>
        dependencies.some(({ from, to }) => (from === one && to === other) || (from === other && to === one));

    // Columns are filled from the middle outwards, and each object is placed as near as possible to the ones that lead to it.
    for (const step of [...columns.keys()].toSorted((one, other) => Math.abs(one) - Math.abs(other))) {
        const column = columns.get(step)!;
        // The column one step nearer to the centre on either side: 1 for step 2, and -1 for step
        // -2.
        const before = columns.get(step - Math.sign(step)) ?? [];
        const wanted = new Map(
            column.map(({ object }) => {
                const own = before.filter((other) => linked(object, other.object)).map((other) => heights.get(other.object)!);
                // The average height of the linked boxes: 62 and 122 give 92. An object can be
                // without one here, when it is reached through a circle that is placed on the
                // other side.
                return [object, own.length > 0 ? own.reduce((sum, y) => sum + y, 0) / own.length : middle];
            }),
        );
        // The wanted heights decide only the order. The boxes are then spaced evenly, so they
        // can't overlap.
        const inOrder = column.toSorted((one, other) => wanted.get(one.object)! - wanted.get(other.object)!);
        const top = middle - ((column.length - 1) * (height + below)) / 2;
        inOrder.forEach(({ object }, at) => heights.set(object, top + at * (height + below)));
    }

    // The leftmost column starts at the edge. If that is step -1, it is at 12, the centre at 230
    // and step 1 at 448.
    const x = (step: number): number => edge + (step - first) * (width + between);
    const stepOf = new Map(neighbours.map(({ object, step }) => [object, step]));
    const circles = new Set(neighbours.filter(({ isCircle }) => isCircle).map(({ object }) => object));
    const lines = dependencies.flatMap(({ from, to }): GraphLine[] => {
        const [start, end] = [stepOf.get(from)!, stepOf.get(to)!];
        // This also leaves out dependencies within a column and of an object on itself.
        if (Math.abs(start - end) !== 1) {
            // The line would cross other boxes. The list shows this dependency.
            return [];
        }
        // Lines usually run left, from the object that needs to the one it needs: from 448 to 409
        // between step 1 and the centre. Within a circle one can run right instead, and it ends 8
        // lower to stay apart from its counterpart.
        const isBack = start < end;
        const [startX, endX] = isBack ? [x(start) + width, x(end) - 1] : [x(start), x(end) + width + 1];
        const [startY, endY] = [heights.get(from)!, heights.get(to)! + (isBack ? 8 : 0)];
        const half = (startX + endX) / 2;
        return [
            {
                path: `M${startX} ${startY}C${half} ${startY} ${half} ${endY} ${endX} ${endY}`,
                isOdd: isBack || (circles.has(from) && end === 0),
            },
        ];
    });
    const steps = neighbours.map(({ step }) => step);
    const last = Math.max(...steps);
    return {
        width: x(last) + width + edge,
        height: middle + (tallest * (height + below)) / 2 + edge,
        heads: [...(first < 0 ? [{ x: x(first), text: "What it needs" }] : []), ...(last > 0 ? [{ x: x(1), text: "What needs it" }] : [])],
        lines,
        nodes: neighbours.map((neighbour) => {
            const object = objects[neighbour.object]!;
            const name = nameOf(object);
            return {
                ...neighbour,
                id: String(neighbour.object),
                x: x(neighbour.step),
                y: heights.get(neighbour.object)! - height / 2,
                width,
                height,
                name,
                kind: object.kind,
                label: `${name}, ${object.kind}${neighbour.isCircle ? ", both need each other" : ""}`,
            };
        }),
    };
}
