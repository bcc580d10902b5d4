import type { GridRows, HeldCells } from "./gridSource.ts";

/** Packing and unpacking a request for 200 by 32 cells takes one millisecond. For 200 by 200 it takes ten. */
export const BLOCK_ROWS = 200;
export const BLOCK_COLUMNS = 32;
const blocksKept = 60;
const asked = 3;
const mostColumnBlocks = 2 ** 20;

interface Block {
    rows: (string | null)[][];
    /** How many rows were requested. The block may cover more by now. */
    wanted: number;
    /** The full length of each truncated value, by its position in the block. */
    cut: Map<number, number>;
}

interface Listener {
    arrived: (firstRow: number, endRow: number) => void;
    failed: (error: Error) => void;
}

/** The cells that the grid draws and that keys work with. */
export interface ShownCells {
    rowCount: number;
    /** Undefined until the cell has arrived. */
    cell(row: number, column: number): string | null | undefined;
    /** The length of the complete value if the cell contains only its beginning. */
    cutFrom(row: number, column: number): number | undefined;
    /** Loads the missing cells of the given part. */
    show(firstRow: number, endRow: number, columns: Iterable<number>): void;
}

/** Rows that are already in the window. */
export const heldRows = ({ held }: { held: HeldCells }, rowCount: number): ShownCells => ({
    rowCount,
    cell(row, column) {
        return row < this.rowCount ? held.cell(row, column) : undefined;
    },
    cutFrom(row, column) {
        return row < this.rowCount ? held.cutFrom?.(row, column) : undefined;
    },
    show() {},
});

/** The blocks of rows that are visible or were recently. */
export class RowBlocks implements ShownCells {
    public rowCount: number;
    private readonly source: GridRows;
    private readonly columnCount: number;
    private readonly listener: Listener;
    /** Least recently used first. */
    private readonly blocks = new Map<number, Block>();
    private readonly underWay = new Set<number>();
    private inSight: { rows: number[]; columns: number[] } = { rows: [], columns: [] };

    public constructor(source: GridRows, columnCount: number, rowCount: number, listener: Listener) {
        this.source = source;
        this.columnCount = columnCount;
        this.rowCount = rowCount;
        this.listener = listener;
    }

    public cell(row: number, column: number): string | null | undefined {
        return this.blockOf(row, column)?.rows[row % BLOCK_ROWS]?.[column % BLOCK_COLUMNS];
    }

    public cutFrom(row: number, column: number): number | undefined {
        return this.blockOf(row, column)?.cut.get((row % BLOCK_ROWS) * BLOCK_COLUMNS + (column % BLOCK_COLUMNS));
    }

    /**
     * Loads the missing cells of the given part, then the neighbouring ones. Requests for parts that have since scrolled out of view are
     * dropped.
     */
    public show(firstRow: number, endRow: number, columns: Iterable<number>): void {
        const from = Math.floor(firstRow / BLOCK_ROWS);
        const to = Math.floor(Math.max(firstRow, endRow - 1) / BLOCK_ROWS);
        const rows = Array.from({ length: to - from + 1 }, (_, at) => from + at);
        this.inSight = {
            rows: [...rows, to + 1, from - 1],
            columns: [...new Set(Array.from(columns, (column) => Math.floor(column / BLOCK_COLUMNS)))],
        };
        this.fetchMissing();
    }

    private blockOf(row: number, column: number): Block | undefined {
        return this.blocks.get(Math.floor(row / BLOCK_ROWS) * mostColumnBlocks + Math.floor(column / BLOCK_COLUMNS));
    }

    private fetchMissing(): void {
        for (const atRow of this.inSight.rows) {
            const wanted = Math.min(BLOCK_ROWS, this.rowCount - atRow * BLOCK_ROWS);
            for (const atColumn of atRow >= 0 && wanted > 0 ? this.inSight.columns : []) {
                const key = atRow * mostColumnBlocks + atColumn;
                const known = this.blocks.get(key);
                if (known) {
                    this.blocks.delete(key);
                    this.blocks.set(key, known);
                }
                if ((!known || known.wanted < wanted) && !this.underWay.has(key) && this.underWay.size < asked) {
                    void this.fetch(key, atRow * BLOCK_ROWS, wanted, atColumn * BLOCK_COLUMNS);
                }
            }
        }
    }

    private async fetch(key: number, firstRow: number, wanted: number, firstColumn: number): Promise<void> {
        this.underWay.add(key);
        try {
            const endColumn = Math.min(this.columnCount, firstColumn + BLOCK_COLUMNS);
            const { rows, cut } = await this.source.rows(firstRow, wanted, firstColumn, endColumn);
            this.blocks.delete(key);
            this.blocks.set(key, {
                rows,
                wanted,
                cut: new Map(cut.map(([row, column, length]) => [row * BLOCK_COLUMNS + column, length])),
            });
            for (const oldest of this.blocks.keys()) {
                if (this.blocks.size <= blocksKept) {
                    break;
                }
                this.blocks.delete(oldest);
            }
        } catch (error) {
            // The next scroll tries again. An immediate retry could loop for ever.
            this.underWay.delete(key);
            this.listener.failed(error as Error);
            return;
        }
        this.underWay.delete(key);
        this.listener.arrived(firstRow, firstRow + wanted);
        this.fetchMissing();
    }
}
