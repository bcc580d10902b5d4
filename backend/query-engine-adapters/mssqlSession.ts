/*
 * Opens a connection to SQL Server and wraps it as an engine session. Listeners for errors and for
 * the end are attached before the first batch, so a loss during opening already reaches the
 * lifeline. One batch then asks who answers, which gives the server's name and the session's
 * number. Running, cancelling and the rollback listener share one `session` object.
 */
import { Request } from "tedious";
import type { EngineSession, OpenSession } from "../sessions/engineSession.ts";
import { createMssqlStatementMetadata } from "../transaction/mssqlStatementMetadata.ts";
import { Lifeline, whyLost } from "./lifeline.ts";
import { executeMssqlWithActualPlan, type MssqlPlanSession } from "./mssqlActualPlanExecution.ts";
import { runMssqlBatches } from "./mssqlBatchExecution.ts";
import { loadMssqlTexts } from "./mssqlBulkLoad.ts";
import { connectMssql } from "./mssqlDriver.ts";

/** By major version. */
const releases: Partial<Record<string, string>> = { 11: "2012", 12: "2014", 13: "2016", 14: "2017", 15: "2019", 16: "2022", 17: "2025" };

const azure: Partial<Record<string, string>> = { 5: "Azure SQL Database", 8: "Azure SQL Managed Instance" };

/**
 * The answers are read by position, so their order must match the destructuring of `facts` below.
 */
const whoAnswers =
    "select @@spid, cast(serverproperty('ProductVersion') as nvarchar(128)), cast(serverproperty('EngineEdition') as nvarchar(128))";

export interface MssqlSession extends EngineSession {
    /** Inserts rows into a table of texts whose first column is for the row numbers, from 0. */
    loadTexts(table: string, columns: readonly string[], rows: readonly (string | null)[][]): Promise<void>;
}

export const openMssqlSession: (...given: Parameters<OpenSession>) => Promise<MssqlSession> = async (target, onLost) => {
    const lifeline = new Lifeline(onLost);
    const { connection, stream, database } = await connectMssql(target);
    connection.on("error", (error) => lifeline.lose(whyLost(stream, error)));
    connection.on("end", () => lifeline.lose(whyLost(stream)));
    const session: MssqlPlanSession = {
        connection,
        lifeline,
        statements: createMssqlStatementMetadata(),
        givesPlans: false,
        isCancelled: false,
    };
    // Each run gets this same `session`, so its metadata has to hear of every rollback that the
    // driver reports.
    (connection as NodeJS.EventEmitter).on("rollbackTransaction", () => session.statements.transactionRolledBack());

    let facts: string[] = [];
    await runMssqlBatches(session, [{ text: whoAnswers }], {
        result: () => ({
            add(row) {
                facts = row.map(String);
                return undefined;
            },
            end() {},
        }),
        message() {},
        changed() {},
    });
    const [number = "", version = "", edition = ""] = facts;
    // A version that begins with `16.` gives the key `16` and so the release 2022. With an
    // unlisted major version, the name shows the bare version. A listed Azure edition takes
    // precedence over both.
    const release = releases[version.split(".", 1)[0]!];
    return {
        server: azure[edition] ?? `SQL Server ${release ? `${release} (${version})` : version}`,
        number,
        run: (statement, sink) => executeMssqlWithActualPlan(session, statement, sink),
        loadTexts: (table, columns, rows) => loadMssqlTexts(connection, lifeline, table, columns, rows),
        ping: () =>
            lifeline.whileAlive(
                new Promise((resolve, reject) => {
                    // A batch without a statement doesn't change @@ROWCOUNT and @@ERROR.
                    connection.execSqlBatch(new Request("--", (error) => (error ? reject(error) : resolve())));
                }),
            ),
        // The flag is set before the driver is told, so whatever the cancel triggers finds it set
        // already.
        cancel() {
            session.isCancelled = true;
            connection.cancel();
        },
        transaction: () => (connection.inTransaction ? "open" : "none"),
        database,
        // Closing the connection can fire the `end` listener above, so the lifeline first learns
        // that the end is intended.
        async close() {
            lifeline.close();
            // The server stops any running statement when the connection closes.
            connection.close();
        },
    };
};
