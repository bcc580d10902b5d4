import type { EngineId } from "../../language/engines.ts";
import type { AskRows } from "../catalogQuery.ts";
import type { Target } from "../connections/savedConnection.ts";
import { askSession } from "../metaInfo/askSession.ts";
import type { DatabaseSchema } from "../metaInfo/schemaModel.ts";
import { schemaReaders } from "../metaInfo/schemaReaders.ts";
import type { EngineSession } from "../sessions/engineSession.ts";
import { openEngineSession } from "../sessions/openEngineSession.ts";

/** A database as it is at one moment, whoever goes on writing. */
export interface SchemaFetcher {
    session: EngineSession;
    ask: AskRows;
    schema: DatabaseSchema;
}

/**
 * Begins the moment that everything is read from. In PostgreSQL, rows that a policy hides would be missing without a word, and
 * numbers keep all their digits.
 */
const beginnings: Record<EngineId, readonly string[]> = {
    pgsql: [
        "select set_config('row_security', 'off', false), set_config('extra_float_digits', '3', false)",
        "begin isolation level repeatable read",
    ],
    mysql: ["set session transaction isolation level repeatable read", "start transaction with consistent snapshot"],
    sqlite: ["begin"],
    mssql: [],
    oracle: [],
};

/**
 * Nothing that a view or a default calls can change the database. Moments are written as at Greenwich, since some zones have
 * hours that come twice.
 */
export async function openSchemaFetcher({ connection, secrets, ...more }: Target): Promise<SchemaFetcher> {
    const target = { ...more, secrets, connection: { ...connection, readOnly: true, timeZone: "+00:00" } };
    const session = await openEngineSession(target, () => {});
    const ask = askSession(session);
    try {
        for (const text of beginnings[connection.engine]) {
            await ask({ text });
        }
        return { session, ask, schema: await schemaReaders[connection.engine](ask) };
    } catch (error) {
        await session.close();
        throw error;
    }
}
