import type { Cell } from "../sessions/engineSession.ts";
import type { CompareCounts, DifferenceKind } from "./compareTypes.ts";
import type { RowSource } from "./rowStream.ts";

/** How a column is compared. Both sides have their columns in the same order. */
export interface MergedColumn {
    same: (one: Cell, other: Cell) => boolean;
    /** Only set for columns of the key. */
    order?: (one: Cell, other: Cell) => number;
}

export type SideName = "target" | "source";

/** Thrown if the server sorted the rows in a different order. */
export class UnsortedRows extends Error {
    readonly side: SideName;
    constructor(side: SideName) {
        super(`The rows of the ${side} don't come in the order of their key.`);
        this.side = side;
    }
}

type Order = (one: readonly Cell[], other: readonly Cell[]) => number;

class Side {
    /** Undefined after the last row. */
    public row: Cell[] | undefined;
    public count = 0;
    public repeated = 0;
    private block: readonly Cell[][] | undefined = [];
    private at = 0;
    private readonly rows: RowSource;
    private readonly order: Order;
    private readonly name: SideName;

    public constructor(rows: RowSource, order: Order, name: SideName) {
        this.rows = rows;
        this.order = order;
        this.name = name;
    }

    /** Moves to the next row. Returns false if it hasn't arrived yet and must be fetched. */
    public step(): boolean {
        const next = this.block![this.at];
        if (next === undefined) {
            return false;
        }
        this.at += 1;
        this.count += 1;
        if (this.row) {
            const order = this.order(this.row, next);
            if (order > 0) {
                throw new UnsortedRows(this.name);
            }
            this.repeated += order === 0 ? 1 : 0;
        }
        this.row = next;
        return true;
    }

    public async fetch(): Promise<void> {
        this.block = await this.rows.next();
        this.at = 0;
        if (!this.block) {
            this.row = undefined;
        } else if (!this.step()) {
            await this.fetch();
        }
    }
}

/** Receives a row that differs, the numbers of the differing columns, and the values of the sides that have the row. */
export type WriteDifference = (kind: DifferenceKind, differing: number[], wanted: Cell[], own: (Cell | undefined)[]) => void;

/** Reads both sides in the order of their key, and writes the differences. Calls `met` with the progress. */
export async function mergeRows(
    targetRows: RowSource,
    sourceRows: RowSource,
    columns: readonly MergedColumn[],
    write: WriteDifference,
    met: (rows: Record<SideName, number>) => Promise<void>,
): Promise<CompareCounts> {
    const key = columns.flatMap(({ order }, at) => (order ? { at, order } : []));
    const values = columns.flatMap(({ same, order }, at) => (order ? [] : { at, same }));
    const byKey: Order = (one, other) => {
        for (const { at, order } of key) {
            const found = order(one[at]!, other[at]!);
            if (found !== 0) {
                return found;
            }
        }
        return 0;
    };
    const target = new Side(targetRows, byKey, "target");
    const source = new Side(sourceRows, byKey, "source");
    const counts: CompareCounts = { equal: 0, changed: 0, missing: 0, extra: 0, repeated: 0, repeatedInTarget: 0 };

    function compare(own: Cell[], wanted: Cell[]): void {
        let differing: number[] | undefined;
        for (const { at, same } of values) {
            if (own[at] !== wanted[at] && !same(own[at]!, wanted[at]!)) {
                (differing ??= []).push(at);
            }
        }
        if (differing) {
            counts.changed += 1;
            write("changed", differing, wanted, own);
        } else {
            counts.equal += 1;
        }
    }

    await Promise.all([target.fetch(), source.fetch()]);
    while (target.row || source.row) {
        const order = !target.row ? 1 : !source.row ? -1 : byKey(target.row, source.row);
        if (order === 0) {
            compare(target.row!, source.row!);
        } else if (order < 0) {
            counts.extra += 1;
            write("extra", [], target.row!, []);
        } else {
            counts.missing += 1;
            write("missing", [], source.row!, []);
        }
        const lacksTarget = order <= 0 && !target.step();
        const lacksSource = order >= 0 && !source.step();
        if (lacksTarget || lacksSource) {
            await met({ target: target.count, source: source.count });
            await Promise.all([lacksTarget && target.fetch(), lacksSource && source.fetch()]);
        }
    }
    return { ...counts, repeated: target.repeated + source.repeated, repeatedInTarget: target.repeated };
}
