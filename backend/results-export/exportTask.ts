import { existsSync } from "node:fs";
import type { FileHandle } from "node:fs/promises";
import { basename, dirname, extname } from "node:path";
import type { EngineId } from "../../language/engines.ts";
import { moveFile, replaceFile } from "../../desktop/safeFiles.ts";
import { explained } from "../files/problems.ts";
import { putWhereNothingIs } from "../files/textFiles.ts";
import { job } from "../processes/job.ts";
import { watchParent } from "../processes/parentWatch.ts";
import { createTempSqliteReadPath } from "../result-cache/tempSqliteCore.ts";
import type { Cell, ResultColumn } from "../sessions/engineSession.ts";
import { csvText, excelCsvText } from "./delimitedText.ts";
import { insertStatements } from "./insertStatements.ts";
import { jsonText } from "./jsonText.ts";
import type { ExportForm } from "./requests.ts";
import type { TextResult, TextWriter } from "./textWriter.ts";
import { longestText } from "./xlsxCells.ts";
import { createXlsxFile } from "./xlsxFile.ts";

export interface ExportOrder {
    /** The file of the result, and that of its filter and order. */
    result: string;
    arrangement: string | undefined;
    /** The numbers of the columns to write, and their descriptions. */
    chosen: number[];
    columns: ResultColumn[];
    engine: EngineId;
    rows: number;
    file: string;
    as: ExportForm;
    /** Whether an existing file may be replaced. */
    replace: boolean;
}

/** The amount written at once, in cells and in UTF-16 units, and the interval between progress reports in milliseconds. */
const cellsAtOnce = 5000;
const lengthAtOnce = 1_000_000;
const tellEvery = 100;

/** The file gets the usual permissions, limited by the user's umask, like any file that a program saves. */
const usualMode = 0o666;

function textWriterOf(as: Exclude<ExportForm, { form: "xlsx" }>, result: TextResult): TextWriter {
    switch (as.form) {
        case "csv":
            return csvText({ ...result, withNames: as.withNames });
        case "excelCsv":
            return excelCsvText(result, as.decimalComma);
        case "json":
            return jsonText(result);
        case "sql":
            return insertStatements(result, as.table, as.givesNumbers || result.columns.some(({ isNumbered }) => isNumbered), true);
        default:
            throw new Error(`Unknown export format "${(as as { form: string }).form}".`);
    }
}

interface RowsFile {
    rows(rows: Cell[][], before: number): Promise<void>;
    /** Returns the number of values that were cut off. */
    end(rows: number): Promise<number>;
}

function createTextFile(file: FileHandle, writer: TextWriter): RowsFile {
    let begin = writer.begin;
    return {
        async rows(rows, before) {
            await file.appendFile(begin + rows.map((row, at) => writer.row(row, before + at)).join(""));
            begin = "";
        },
        async end(rows) {
            await file.appendFile(begin + writer.end(rows));
            return 0;
        },
    };
}

/** Writes all rows in steps. Returns the number of values that were cut off. */
async function writeRows(
    handle: FileHandle,
    { result, arrangement, chosen, columns, engine, rows, file, as }: ExportOrder,
    send: (written: number) => Promise<void>,
    signal: AbortSignal,
): Promise<number> {
    const target: RowsFile =
        as.form === "xlsx"
            ? await createXlsxFile(handle, basename(file, extname(file)), engine, columns)
            : createTextFile(handle, textWriterOf(as, { columns, engine, withNames: true }));
    const atOnce = Math.max(1, Math.floor(cellsAtOnce / Math.max(1, columns.length)));
    let lastTold = Date.now();
    let waiting: Cell[][] = [];
    let length = 0;
    let written = 0;
    const write = async (): Promise<void> => {
        await target.rows(waiting, written);
        written += waiting.length;
        waiting = [];
        length = 0;
        if (Date.now() - lastTold > tellEvery) {
            lastTold = Date.now();
            await send(written);
        }
        signal.throwIfAborted();
    };
    // If there was no disk space from the start, the result's file has no tables either.
    for (const row of rows > 0 ? createTempSqliteReadPath(result, arrangement).rows(0, rows, chosen) : []) {
        waiting.push(row);
        for (const value of row) {
            length += value?.length ?? 0;
        }
        if (waiting.length >= atOnce || length > lengthAtOnce) {
            await write();
        }
    }
    await write();
    return target.end(written);
}

/** Returns notes on how the file differs from the result. */
export default job(async (order: ExportOrder, send: (written: number) => Promise<void>, signal): Promise<string[]> => {
    watchParent();
    const { file, replace } = order;
    const refuse = (): never => {
        throw Object.assign(new Error(`The file ${file} already exists.`), { name: "exists" });
    };
    if (!replace && existsSync(file)) {
        refuse();
    }
    const put = async (fresh: string, path: string): Promise<void> => {
        // The user may cancel while the disk is still writing.
        signal.throwIfAborted();
        if (replace) {
            await moveFile(fresh, path);
        } else if (!(await putWhereNothingIs(fresh, path))) {
            // Another program has created the file in the meantime.
            refuse();
        }
    };
    let tooLong = 0;
    const write = async (handle: FileHandle): Promise<void> => {
        tooLong = await writeRows(handle, order, send, signal);
    };
    await explained(dirname(file), () => replaceFile(file, write, usualMode, put));
    return tooLong === 0
        ? []
        : [
              `A cell can contain ${longestText.toLocaleString("en")} characters, so ${tooLong === 1 ? "a longer value was" : `${tooLong.toLocaleString("en")} longer values were`} cut off. CSV and JSON files contain them in full.`,
          ];
});
