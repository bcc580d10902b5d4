import type { Cell } from "../sessions/engineSession.ts";
import { createTempSqliteReadPath } from "../result-cache/tempSqliteCore.ts";
import { FIRST_VALUE, type DifferenceKind } from "./compareTypes.ts";

/** A row that differs, with its values in the order of the matched columns. */
export interface Difference {
    kind: DifferenceKind;
    /** Counted from 1. */
    number: number;
    /** The columns whose values differ. */
    differing: number[];
    /** The values that the row should have. For an extra row, its own values. */
    wanted: Cell[];
    /** The target's current values, as it writes them. For a missing row, the wanted values. */
    own: Cell[];
}

export interface Differences {
    /** Reads the differences from one number up to, but not including, another. */
    read(from: number, to: number): Iterable<Difference>;
    close(): void;
}

export function openDifferences(file: string, columns: number): Differences {
    const rows = createTempSqliteReadPath(file);
    const all = Array.from({ length: FIRST_VALUE + 2 * columns }, (_, at) => at);
    return {
        *read(from, to) {
            for (const [kind, number, differing, ...values] of rows.rows(from - 1, to - 1, all)) {
                const wanted = values.slice(0, columns);
                const different = differing === "" ? [] : String(differing).split(",").map(Number);
                yield {
                    kind: kind as DifferenceKind,
                    number: Number(number),
                    differing: different,
                    wanted,
                    own: wanted.map((value, at) => (different.includes(at) ? values[columns + at]! : (values[columns + at] ?? value))),
                };
            }
        },
        close: () => rows.close(),
    };
}
