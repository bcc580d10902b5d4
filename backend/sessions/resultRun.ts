import { join } from "node:path";
import { STS_FIRST_WINDOW_ROWS } from "../result-cache/stsResultSource.ts";
import { encodeApart, liesApart, shownText } from "../result-cache/sqliteTypeEncoding.ts";
import { createResultWriter } from "../result-cache/tempSqliteCore.ts";
import type { Cell, ResultColumn, ResultSink } from "./engineSession.ts";
import type { SessionReport } from "./protocol.ts";
import type { RowWindow } from "./requests.ts";

/** How much of the first rows is sent immediately, in UTF-16 units. The remaining rows are read from the file. */
const mostTold = 1_000_000;

/** Collects the rows that the window shows before it reads any file. */
function createFirstWindow(): { add: (row: Cell[]) => void; take: () => RowWindow | undefined } {
    let told: RowWindow = { rows: [], cut: [] };
    let rows = 0;
    let length = 0;
    return {
        add(row) {
            if (rows >= STS_FIRST_WINDOW_ROWS || length > mostTold) {
                return;
            }
            told.rows.push(
                row.map((value, column) => {
                    if (value === null || !liesApart(value)) {
                        length += value?.length ?? 0;
                        return shownText(value);
                    }
                    const { shown, whole } = encodeApart(value);
                    length += shown.length;
                    told.cut.push([rows, column, whole.length]);
                    return shownText(shown);
                }),
            );
            rows++;
        },
        take() {
            const taken = told;
            told = { rows: [], cut: [] };
            return taken.rows.length > 0 ? taken : undefined;
        },
    };
}

export interface KeptResult extends ResultSink {
    /** Ends the result unless it has already ended: an engine may lose its server in the middle of the rows. */
    abandon: () => void;
}

/** Writes one result to its file and reports its progress. `failed` is called when no more rows can be stored. */
export function keepResult(
    { id, folder, columns, since }: { id: string; folder: string; columns: ResultColumn[]; since: number },
    report: (report: SessionReport) => void,
    failed: (error: Error) => void,
): KeptResult {
    const first = createFirstWindow();
    let isWhole = true;
    let hasEnded = false;
    const tell = (rows: number, state: "arriving" | "complete" | "cut off"): void =>
        report({ is: "rows", id, rows, state, ms: Date.now() - since, first: first.take() });
    const writer = createResultWriter(join(folder, id), columns.length, {
        firstLook: STS_FIRST_WINDOW_ROWS,
        committed: (rows) => tell(rows, "arriving"),
        failed(error) {
            isWhole = false;
            failed(error);
        },
    });
    const end = (state: "complete" | "cut off"): void => {
        if (!hasEnded) {
            hasEnded = true;
            tell(writer.close(), isWhole ? state : "cut off");
        }
    };
    return {
        add(row) {
            if (isWhole) {
                first.add(row);
                writer.add(row);
            }
            return undefined;
        },
        end,
        abandon: () => end("cut off"),
    };
}
