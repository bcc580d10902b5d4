import type { EngineId } from "../../language/engines.ts";
import type { AskRows } from "../catalogQuery.ts";
import type { Target } from "../connections/savedConnection.ts";
import { openExactSession } from "../exactSession.ts";
import { askSession } from "../metaInfo/askSession.ts";
import type { DatabaseSchema } from "../metaInfo/schemaModel.ts";
import { schemaReaders } from "../metaInfo/schemaReaders.ts";
import type { EngineSession } from "../sessions/engineSession.ts";

/** A database as of one moment. Others can continue to write to it. */
export interface SchemaFetcher {
    session: EngineSession;
    ask: AskRows;
    schema: DatabaseSchema;
    /**
     * Reads rows with `work`. Otherwise, nobody could alter the tables that have been read until the transaction ends, and PostgreSQL only has
     * room for some thousands of such locks. After an error, the transaction can continue.
     */
    lettingGo<Answer>(work: () => Promise<Answer>): Promise<Answer>;
}

/**
 * Starts the transaction from which everything is read. In PostgreSQL, rows hidden by a policy would otherwise be missing without an error.
 */
const beginnings: Record<EngineId, readonly string[]> = {
    pgsql: ["begin isolation level repeatable read", "set local row_security = off"],
    mysql: ["set session transaction isolation level repeatable read", "start transaction with consistent snapshot"],
    sqlite: ["begin"],
    mssql: [],
    oracle: [],
};

/** The structure's readers only wait for seconds when another session has locked a table. Its rows are worth minutes. */
const patience: Partial<Record<EngineId, string>> = {
    pgsql: "set local lock_timeout = '10min'",
    mysql: "set session lock_wait_timeout = 600",
};

/**
 * If the server has a binary log, nobody could alter the tables until the transaction ends, and every query behind such an ALTER would wait,
 * too. This session writes nothing that belongs in the log. Not every login may leave it out.
 */
const withoutLog = "set session sql_log_bin = 0";

/** Read-only, so that nothing that a view or a default calls can change the database. */
export async function openSchemaFetcher({ connection, ...more }: Target): Promise<SchemaFetcher> {
    const session = await openExactSession({ ...more, connection: { ...connection, readOnly: true } }, () => {});
    const ask = askSession(session);
    try {
        if (connection.engine === "mysql") {
            await ask({ text: withoutLog }).catch(() => {});
        }
        for (const text of beginnings[connection.engine]) {
            await ask({ text });
        }
        const schema = await schemaReaders[connection.engine](ask);
        const waitForLocks = patience[connection.engine];
        if (waitForLocks) {
            await ask({ text: waitForLocks });
            await ask({ text: "savepoint reading" });
        }
        return {
            session,
            ask,
            schema,
            async lettingGo(work) {
                try {
                    return await work();
                } finally {
                    if (waitForLocks) {
                        // If this fails, so does the next question.
                        await ask({ text: "rollback to savepoint reading" }).catch(() => {});
                    }
                }
            },
        };
    } catch (error) {
        await session.close();
        throw error;
    }
}
