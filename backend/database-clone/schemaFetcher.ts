import type { EngineId } from "../../language/engines.ts";
import type { AskRows } from "../catalogQuery.ts";
import type { Target } from "../connections/savedConnection.ts";
import { openExactSession } from "../exactSession.ts";
import { askSession } from "../metaInfo/askSession.ts";
import type { DatabaseSchema } from "../metaInfo/schemaModel.ts";
import { schemaReaders } from "../metaInfo/schemaReaders.ts";
import type { EngineSession } from "../sessions/engineSession.ts";

/** A database as it is at one moment, whoever goes on writing. */
export interface SchemaFetcher {
    session: EngineSession;
    ask: AskRows;
    schema: DatabaseSchema;
}

/** Begins the moment that everything is read from. In PostgreSQL, rows that a policy hides would be missing without a word. */
const beginnings: Record<EngineId, readonly string[]> = {
    pgsql: ["set row_security = off", "begin isolation level repeatable read"],
    mysql: ["set session transaction isolation level repeatable read", "start transaction with consistent snapshot"],
    sqlite: ["begin"],
    mssql: [],
    oracle: [],
};

/** Nothing that a view or a default calls can change the database. */
export async function openSchemaFetcher({ connection, ...more }: Target): Promise<SchemaFetcher> {
    const session = await openExactSession({ ...more, connection: { ...connection, readOnly: true } }, () => {});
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
