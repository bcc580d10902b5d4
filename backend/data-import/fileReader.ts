import { DelimitedReader } from "./delimitedReader.ts";
import { isNoRow } from "./fileLook.ts";
import { written, type RowReader, type RowTaker } from "./fileRow.ts";
import { textPieces } from "./fileText.ts";
import type { FileForm } from "./importTypes.ts";
import { JsonReader } from "./jsonReader.ts";
import { openWorkbook } from "./xlsxReader.ts";

/** Passes on the rows from this line on. */
const takeFrom = (from: number, take: RowTaker): RowTaker => ({
    row: (row) => row.line >= from && take.row(row),
    broken: (row) => row.line >= from && take.broken(row),
});

/** Adds an empty name to the line with the names. */
function addName(width: number, take: RowTaker): RowTaker {
    let isFirst = true;
    return {
        row(row) {
            if (isFirst && !isNoRow(row, width)) {
                isFirst = false;
                if (row.count === width - 1) {
                    row.set(row.count++, 0, 0, written.nothing);
                }
            }
            take.row(row);
        },
        broken: (row) => take.broken(row),
    };
}

export function createTextReader(form: Exclude<FileForm, { kind: "xlsx" }>, take: RowTaker): RowReader {
    if (form.kind === "json") {
        return new JsonReader(form.names, form.within, take);
    }
    const { delimiter, width, from, isUnnamed } = form;
    const takeAll = isUnnamed ? addName(width, take) : take;
    return new DelimitedReader(delimiter, from === undefined ? takeAll : takeFrom(from, takeAll), form);
}

/** Passes all rows of a file to `take`, piece by piece, and yields the share of the file read so far (0 to 1). */
export async function* readRows(file: string, form: FileForm, take: RowTaker): AsyncGenerator<number> {
    if (form.kind === "xlsx") {
        const workbook = await openWorkbook(file);
        yield* workbook.rows(form.sheet, {
            row: (row) => row.line >= form.from && take.row(row),
            broken: (row) => take.broken(row),
        });
        return;
    }
    const reader = createTextReader(form, take);
    for await (const { text, share } of textPieces(file, form.encoding)) {
        reader.write(text);
        yield share;
    }
    reader.end();
}
