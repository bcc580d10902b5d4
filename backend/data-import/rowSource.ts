import { stat } from "node:fs/promises";
import { basename } from "node:path";
import { readRows } from "./fileReader.ts";
import { isNoRow } from "./fileLook.ts";
import { written, type BrokenRow, type FileRow } from "./fileRow.ts";
import type { FileColumn, FilePlan, ImportRows, LeftOutRow, RowSource } from "./importTypes.ts";
import { misfit, type Misfit } from "./valueReader.ts";
import { createValueReader, hasEmptyText } from "./valueReaders.ts";
import { shortDotted } from "./writtenTimes.ts";

type Block = ImportRows & { leftOut: LeftOutRow[] };

/** How much of a value that doesn't fit is reported, in UTF-16 units. */
const longestTold = 200;
const yearFirst = misfit("Seems to begin with the year, which needs four digits");
const missing = misfit("Empty, but the column needs a value");
const told = (value: string): string => (value.length > longestTold ? `${value.slice(0, longestTold)}…` : value);

/**
 * Converts a text from the file into the column's value, or explains why it can't. A sheet's own numbers always have a decimal point, even if
 * other numbers in the column are texts with a comma.
 */
type ColumnReader = (written: string | null, isNumber?: boolean) => string | null | Misfit;

export function createColumnReader(column: FileColumn, decimalComma: boolean): ColumnReader {
    const { type, empty, nullWord, isRequired, isYearFirst } = column;
    const read = createValueReader(column, column.decimalComma ?? decimalComma);
    const readNumber = createValueReader(column, false);
    const isText = hasEmptyText(type);
    const none = isRequired ? missing : null;
    const emptyValue = (isText || type.kind === "binary") && empty !== "null" ? "" : none;
    const nothing = isText && empty === "text" ? "" : none;
    return (written, isNumber) => {
        if (written === null) {
            return nothing;
        }
        const text = isText ? written : written.trim();
        return text === ""
            ? emptyValue
            : text === nullWord
              ? none
              : isYearFirst && shortDotted.test(text)
                ? yearFirst
                : (isNumber ? readNumber : read)(text);
    };
}

/** Converts the file's rows into rows of the table. */
class RowMaker {
    block: Block = { lines: [], rows: [], leftOut: [] };
    private readonly columns: { name: string; from: number; read: ColumnReader }[];
    private readonly isSheet: boolean;
    private readonly width: number | undefined;
    private readonly keepsEmpty: boolean;
    private skipsNames: boolean;

    constructor({ form, columns, decimalComma }: FilePlan) {
        this.columns = columns.map((column) => ({ name: column.name, from: column.from, read: createColumnReader(column, decimalComma) }));
        this.isSheet = form.kind === "xlsx";
        this.width = form.kind === "delimited" ? form.width : undefined;
        this.keepsEmpty = form.kind === "delimited" && form.keepsEmpty === true;
        this.skipsNames = form.kind !== "json" && form.hasNames;
    }

    row(row: FileRow): void {
        const { line, count } = row;
        const { width, keepsEmpty, block, columns } = this;
        if (isNoRow(row, width, keepsEmpty)) {
            return;
        }
        if (this.skipsNames && count === (width ?? count)) {
            this.skipsNames = false;
            return;
        }
        if (width !== undefined && count !== width) {
            // Without quotes, a line break in the first or the last column leaves a row that looks complete.
            const hint = count === 1 ? ". If its text belongs to the row above or below, that row is incomplete" : "";
            block.leftOut.push({ line, value: count === 1 ? "1 value" : `${count} values`, why: `The other lines have ${width}${hint}` });
            return;
        }
        const values: (string | null)[] = [];
        for (const { name, from, read } of columns) {
            const text = row.value(from);
            const value = read(text, this.isSheet && row.how[from] === written.plain);
            if (typeof value === "object" && value !== null) {
                block.leftOut.push({ line, column: name, ...(text !== null && { value: told(text) }), why: value.why });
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

/** Throws if the file has changed since the plan was made. `what` completes the message. */
export async function mustBeSame({ file, size, modified }: FilePlan, what: string): Promise<void> {
    const now = await stat(file);
    if (modified !== undefined && (now.size !== size || now.mtimeMs !== modified)) {
        throw new Error(`${basename(file)} has changed since ${what}`);
    }
}

const lookAgain = "its columns were read. Look at it again before you import it. If a program keeps writing to it, import a copy.";

/**
 * Each loop reads the plan's file from the beginning, and throws if the file has changed since the plan was made. A loop that stops early
 * closes the file.
 */
export const openRowSource = (plan: FilePlan): RowSource => ({
    async *[Symbol.asyncIterator]() {
        await mustBeSame(plan, lookAgain);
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
        await mustBeSame(plan, lookAgain);
        yield takeBlock();
    },
});
