import type { GraphLine, GraphNode, PlacedGraph } from "../pieces/Graph.tsx";
import { shownRows, shownShare } from "./findings.ts";
import { titleOf } from "./operatorKinds.ts";
import type { Operator, StatementPlan } from "./plan.ts";

export interface OperatorNode extends GraphNode {
    operator: Operator;
}

const [width, height] = [172, 76];
const [between, below] = [32, 16];
const edge = 12;

/** The width of a line for a number of rows: 1 for 20 rows, 6 for 130,000, 9 for two million. */
export const lineWidth = (rows: number | undefined): number =>
    rows === undefined || rows <= 1 ? 1 : Math.max(1, Math.min(14, 0.22 * Math.log10(rows) ** 2));

export const rowsOf = ({ rows, expectedRows }: Operator): number | undefined => rows ?? expectedRows;

function labelOf(operator: Operator): string {
    const rows = rowsOf(operator);
    return [
        titleOf(operator),
        operator.on,
        rows === undefined ? undefined : shownRows(rows),
        operator.share === undefined ? undefined : shownShare(operator.share),
        operator.warnings.length > 0 ? "with a warning" : undefined,
    ]
        .filter(Boolean)
        .join(", ");
}

/**
 * The result is on the right, and the inputs of each operator are one column to its left. The first input stays on the operator's line; the
 * others go to the next free line below. A join of a hundred tables is therefore a hundred columns wide, but only two lines high.
 */
export function layOutPlan({ root, operators }: StatementPlan): PlacedGraph<OperatorNode> {
    const places = new Map<Operator, { column: number; line: number }>();
    /** The occupied columns of each line. */
    const taken: Set<number>[] = [];
    let columns = 0;

    function place(operator: Operator, column: number, least: number): void {
        const chain: Operator[] = [];
        for (let next: Operator | undefined = operator; next; next = next.inputs[0]) {
            chain.push(next);
        }
        let line = least;
        while (chain.some((_, at) => taken[line]?.has(column + at))) {
            line++;
        }
        const own = (taken[line] ??= new Set());
        chain.forEach((member, at) => {
            places.set(member, { column: column + at, line });
            own.add(column + at);
        });
        columns = Math.max(columns, column + chain.length);
        for (const [at, { inputs }] of [...chain.entries()].toReversed()) {
            inputs.slice(1).forEach((input) => place(input, column + at + 1, line + 1));
        }
    }
    place(root, 0, 0);

    const x = (operator: Operator): number => edge + (columns - 1 - places.get(operator)!.column) * (width + between);
    const y = (operator: Operator): number => edge + places.get(operator)!.line * (height + below);
    const lines = operators.flatMap((operator) =>
        operator.inputs.map((input, at): GraphLine => {
            const [startX, startY] = [x(input) + width, y(input) + height / 2];
            // The line from the first input is straight; the others end below it.
            const endY = y(operator) + height / 2 + at * Math.min(12, (height / 2 - 8) / operator.inputs.length);
            const endX = x(operator) - 1;
            const middle = (startX + endX) / 2;
            return { path: `M${startX} ${startY}C${middle} ${startY} ${middle} ${endY} ${endX} ${endY}`, width: lineWidth(rowsOf(input)) };
        }),
    );
    return {
        width: 2 * edge + columns * (width + between) - between,
        height: 2 * edge + taken.length * (height + below) - below,
        nodes: operators.map((operator) => ({
            id: String(operator.id),
            x: x(operator),
            y: y(operator),
            width,
            height,
            label: labelOf(operator),
            operator,
        })),
        lines,
    };
}
