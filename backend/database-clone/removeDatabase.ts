import { rmSync } from "node:fs";
import { setTimeout as wait } from "node:timers/promises";
import type { EngineId } from "../../language/engines.ts";
import { nameInSql } from "../../language/sqlNames.ts";
import type { AskRows } from "../catalogQuery.ts";
import { askSession } from "../metaInfo/askSession.ts";
import { StatementError } from "../sessions/backendSession.ts";
import { openEngineSession } from "../sessions/openEngineSession.ts";
import { inDatabase } from "../sessions/ownedSession.ts";
import type { NewDatabase } from "./cloneTypes.ts";
import { databaseIdentity } from "./databaseIdentity.ts";

/** Sessions that use the database, and would keep it from being dropped. */
const guests: Partial<Record<EngineId, string>> = {
    pgsql: "select pid from pg_stat_activity where pid <> pg_backend_pid() and datname = $1",
    mysql: "select id from information_schema.processlist where id <> connection_id() and db = ?",
};
/** Sessions that are still creating the database, although nothing waits for them any more. */
const makers: Partial<Record<EngineId, string>> = {
    pgsql: "select pid from pg_stat_activity where state = 'active' and starts_with(query, 'create database ' || quote_ident($1) || ' ')",
    mysql: "select id from information_schema.processlist where info like concat('create database `', replace(?, '`', '``'), '` %')",
};
/** Ending sessions takes a moment, so they are checked this many times, with this pause in milliseconds. */
const mostLooks = 50;
const pause = 200;

async function sendAway(sessions: typeof guests, engine: EngineId, ask: AskRows, name: string): Promise<void> {
    const text = sessions[engine];
    for (let looks = 0; looks < mostLooks; looks++) {
        const found = text ? await ask({ text, parameters: [name] }) : [];
        if (found.length === 0) {
            return;
        }
        for (const [id] of found) {
            // The session may have ended by itself.
            await ask({ text: engine === "mysql" ? `kill ${String(id)}` : `select pg_terminate_backend(${String(id)})` }).catch(() => {});
        }
        await wait(pause);
    }
}

const tables: Partial<Record<EngineId, string>> = {
    pgsql: "select 1 from pg_class where oid >= 16384 limit 1",
    mysql: "select 1 from information_schema.tables where table_schema = database() limit 1",
    mssql: "SELECT TOP 1 1 FROM sys.tables",
};

async function isEmpty({ server, name }: NewDatabase): Promise<boolean> {
    const session = await openEngineSession(inDatabase(server, name), () => {});
    try {
        return (await askSession(session)({ text: tables[server.connection.engine]! })).length === 0;
    } finally {
        await session.close();
    }
}

export interface RemovalOrder extends NewDatabase {
    /** The result of `databaseIdentity` when the clone created it. */
    identity?: string | undefined;
    /** Set if the clone only got as far as requesting the database. If it has tables, it belongs to someone else. */
    mustBeEmpty?: boolean;
}

/** Removes an unfinished clone. Returns false without changing anything if another database has taken its place. */
export async function removeDatabase({ server, name, identity, mustBeEmpty = false }: RemovalOrder): Promise<boolean> {
    const { engine } = server.connection;
    if (engine === "sqlite") {
        const found = await databaseIdentity({ server, name });
        const isOther = found !== undefined && identity !== undefined && found !== identity;
        if (!isOther) {
            ["", "-journal", "-wal", "-shm"].forEach((ending) => rmSync(name + ending, { force: true }));
        }
        return !isOther;
    }
    const session = await openEngineSession(server, () => {});
    try {
        const ask = askSession(session);
        if (mustBeEmpty) {
            await sendAway(makers, engine, ask, name);
        }
        const found = await databaseIdentity({ server, name });
        if (found === undefined) {
            return true;
        }
        if ((identity !== undefined && found !== identity) || (mustBeEmpty && !(await isEmpty({ server, name })))) {
            return false;
        }
        await sendAway(guests, engine, ask, name);
        if (engine === "mssql") {
            // Azure refuses this, but doesn't need it either.
            await ask({ text: `ALTER DATABASE ${nameInSql(engine, name)} SET SINGLE_USER WITH ROLLBACK IMMEDIATE` }).catch(
                (error: unknown) => {
                    if (!(error instanceof StatementError)) {
                        throw error;
                    }
                },
            );
        }
        await ask({ text: `drop database ${nameInSql(engine, name)}` });
        return true;
    } finally {
        await session.close();
    }
}
