import { readRows } from "./fileReader.ts";
import { isEmptyLine } from "./fileLook.ts";
import type { BrokenRow, FileRow } from "./fileRow.ts";
import type { FileColumn, FilePlan, ImportRows, LeftOutRow, RowSource } from "./importTypes.ts";
import { createValueReader, hasEmptyText } from "./valueReaders.ts";

type Block = ImportRows & { leftOut: LeftOutRow[] };

/** What is told of a value that doesn't fit, in UTF-16 units. */
const longestTold = 200;
const told = (value: string): string => (value.length > longestTold ? `${value.slice(0, longestTold)}…` : value);

/** Makes one column's values, or tells why there is none. */
function createColumnReader(column: FileColumn, decimalComma: boolean): (row: FileRow) => string | null | { why: string } {
    const { from, type, empty, nullWord } = column;
    const read = createValueReader(column, decimalComma);
    const isText = hasEmptyText(type);
    const emptyValue = isText && empty !== "null" ? "" : null;
    const nothing = isText && empty === "text" ? "" : null;
    return (row) => {
        const written = row.value(from);
        if (written === null) {
            return nothing;
        }
        const text = isText ? written : written.trim();
        return text === "" ? emptyValue : text === nullWord ? null : read(text);
    };
}

/** Makes the file's rows those of the table. */
class RowMaker {
    block: Block = { lines: [], rows: [], leftOut: [] };
    private readonly columns: { name: string; from: number; read: ReturnType<typeof createColumnReader> }[];
    private readonly width: number | undefined;
    private skipsNames: boolean;

    constructor({ form, columns, decimalComma }: FilePlan) {
        this.columns = columns.map((column) => ({ name: column.name, from: column.from, read: createColumnReader(column, decimalComma) }));
        this.width = form.kind === "delimited" ? form.width : undefined;
        this.skipsNames = form.kind !== "json" && form.hasNames;
    }

    row(row: FileRow): void {
        const { line, count } = row;
        const { width, block, columns } = this;
        if (isEmptyLine(row, width)) {
            return;
        }
        if (this.skipsNames && count === (width ?? count)) {
            this.skipsNames = false;
            return;
        }
        if (width !== undefined && count !== width) {
            block.leftOut.push({ line, value: count === 1 ? "1 value" : `${count} values`, why: `The other lines have ${width}` });
            return;
        }
        const values: (string | null)[] = [];
        for (const { name, from, read } of columns) {
            const value = read(row);
            if (typeof value === "object" && value !== null) {
                block.leftOut.push({ line, column: name, value: told(row.value(from)!), why: value.why });
                return;
            }
            values.push(value);
        }
        block.lines.push(line);
        block.rows.push(values);
    }

    broken({ line, value, why }: BrokenRow): void {
        this.block.leftOut.push({ line, value: told(value), why });
    }
}

/** Reads the file of a plan anew for each time it is gone through. Whoever stops before its end closes the file. */
export const openRowSource = (plan: FilePlan): RowSource => ({
    async *[Symbol.asyncIterator]() {
        const maker = new RowMaker(plan);
        const takeBlock = (): Block => {
            const { block } = maker;
            maker.block = { lines: [], rows: [], leftOut: [] };
            return block;
        };
        for await (const _ of readRows(plan.file, plan.form, maker)) {
            if (maker.block.rows.length > 0 || maker.block.leftOut.length > 0) {
                yield takeBlock();
            }
        }
        yield takeBlock();
    },
});
