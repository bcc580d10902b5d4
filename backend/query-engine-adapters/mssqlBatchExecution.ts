import { setTimeout as wait } from "node:timers/promises";
import { Request, TYPES } from "tedious";
import type { Sink, Statement } from "../sessions/engineSession.ts";
import type { MssqlStatementMetadata } from "../transaction/mssqlStatementMetadata.ts";
import type { Lifeline } from "./lifeline.ts";
import { onStatementEnd, type MssqlColumn, type MssqlConnection } from "./mssqlDriver.ts";
import { isFailure, mssqlMessage, type MssqlNotice } from "./mssqlMessages.ts";
import { buildMssqlResultSetsFromRecordsets } from "./mssqlResultSets.ts";
import { lineFinder } from "./places.ts";

/** The parts of a session that a batch needs. */
export interface MssqlBatchSession {
    connection: MssqlConnection;
    lifeline: Lifeline;
    statements: MssqlStatementMetadata;
}

/** The placeholders are `@p1`, `@p2` and so on. */
function addParameters(request: Request, parameters: (string | number | null)[]): void {
    for (const [index, value] of parameters.entries()) {
        const numeric = Number.isInteger(value) ? TYPES.BigInt : TYPES.Float;
        request.addParameter(`p${index + 1}`, typeof value === "number" ? numeric : TYPES.NVarChar, value);
    }
}

/** The server's error after a trigger has rolled back. Why it did so is only in the trigger's own messages, which may not be errors. */
const endedInTrigger = 3609;

/** From this severity on, the server ends the connection after the error. Scripts use that to stop when they are in the wrong place. */
const endsConnection = 20;
/** How long that may take (ms). */
const endPatience = 5000;

async function runBatch({ connection, lifeline, statements }: MssqlBatchSession, batch: Statement, sink: Sink): Promise<boolean> {
    const { text, parameters } = batch;
    const results = buildMssqlResultSetsFromRecordsets(sink);
    const startOf = lineFinder(text);
    let hasFailed = false;
    let isLast = false;
    /** The last message of a procedure or trigger. */
    let said = "";
    const tell = (notice: MssqlNotice) => {
        hasFailed ||= isFailure(notice);
        isLast ||= notice.class >= endsConnection;
        const message = mssqlMessage(notice, text, startOf);
        if (message) {
            sink.message(notice.number === endedInTrigger && said !== "" ? { ...message, detail: `It said: ${said}` } : message);
            said = notice.procName === "" ? said : notice.message;
        }
    };
    const sent = new Promise<boolean>((resolve) => {
        const request = new Request(text, (error) => {
            const { code } = (error ?? {}) as NodeJS.ErrnoException;
            if (code === "ECANCEL") {
                sink.message({ severity: "info", text: "The server stopped the batch." });
                // The end of a cancelled statement isn't reported, but it may have ended the transaction.
                statements.statementEnded({ curCmd: 0 }, false, connection.inTransaction, (message) => sink.message(message));
            } else if (code === "UNKNOWN") {
                // It reported a failure without an error message, as it does after faults of its own.
                sink.message({ severity: "error", text: "The server failed without giving a reason. The results may be wrong." });
            }
            resolve(!error && !hasFailed);
        });
        request.on("columnMetadata", (columns) => results.begin(columns as MssqlColumn[]));
        request.on("row", (row: { value: unknown }[]) => {
            const busy = results.add(row);
            if (busy) {
                request.pause();
                const goOn = () => request.resume();
                busy.then(goOn, goOn);
            }
        });
        onStatementEnd(request, (end) => {
            // After a cancel, the driver drops all rows.
            const showedRows = results.end(end.sqlError || request.canceled ? "cut off" : "complete") || request.canceled;
            const changed = statements.statementEnded(end, showedRows, connection.inTransaction, (message) => sink.message(message));
            if (changed !== undefined) {
                sink.changed(changed);
            }
            if (!connection.inTransaction) {
                sink.settled?.();
            }
        });
        if (parameters) {
            addParameters(request, parameters);
            connection.execSql(request);
        } else {
            connection.execSqlBatch(request);
        }
    });
    connection.on("infoMessage", tell as never).on("errorMessage", tell as never);
    try {
        const succeeded = await lifeline.whileAlive(sent);
        if (isLast) {
            // Otherwise the next batch would seem to be the one that was lost.
            await lifeline.whileAlive(wait(endPatience));
        }
        return succeeded;
    } finally {
        results.end("cut off");
        connection.off("infoMessage", tell).off("errorMessage", tell);
    }
}

/**
 * Runs batches one after another and stops after the first with an error. The sink gets everything in the order in which the server sent
 * it.
 */
export async function runMssqlBatches(session: MssqlBatchSession, batches: Statement[], sink: Sink): Promise<boolean> {
    for (const batch of batches) {
        if (!(await runBatch(session, batch, sink))) {
            return false;
        }
    }
    return true;
}
