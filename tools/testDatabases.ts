/*
 * Gives tests databases on PostgreSQL and MariaDB servers, if these are available, and in SQLite
 * files. A map from ids to connection settings ties everything together: `make` adds to it,
 * `targetOf` reads it, and `within` opens a session for the result. `run` builds on `within`, and
 * `make` on `run`. Files live in a temporary folder until `end` removes it.
 */
import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { AskRows } from "../backend/catalogQuery.ts";
import type { Target } from "../backend/connections/savedConnection.ts";
import { askSession } from "../backend/metaInfo/askSession.ts";
import { openEngineSession } from "../backend/sessions/openEngineSession.ts";
import type { EngineId } from "../language/engines.ts";
import { databaseServer } from "./databaseServers.ts";

/** Databases for a single test, on the real servers and in files. */
export interface TestDatabases {
    /** The engines that can be tested on this machine. */
    engines: EngineId[];
    /** Creates a database and runs the statements in it. Returns the id of its connection. */
    make(engine: EngineId, name: string, statements?: readonly string[]): Promise<string>;
    connections: Map<string, Partial<Target["connection"]>>;
    targetOf(connection: string): Promise<Target>;
    within<Result>(connection: string, work: (ask: AskRows) => Promise<Result>): Promise<Result>;
    run(connection: string, statements: readonly string[]): Promise<void>;
    /** Removes the files. The servers end with the test run. */
    end(): void;
}

export async function openTestDatabases(): Promise<TestDatabases> {
    const [postgresql, mariadb] = await Promise.all([databaseServer("postgresql"), databaseServer("mariadb")]);
    const folder = mkdtempSync(join(tmpdir(), "pelquin-"));
    const connections: TestDatabases["connections"] = new Map();
    const host = "127.0.0.1";
    // The key must be the id of the engine, because `engines` is made from the keys and `make`
    // uses the entry to reach the server.
    if (postgresql) {
        connections.set("pgsql", { engine: "pgsql", host, port: postgresql.port, user: "postgres", database: "postgres" });
    }
    if (mariadb) {
        connections.set("mysql", { engine: "mysql", host, port: mariadb.port, user: "root", database: "test" });
    }
    // The settings come last, so they can replace the defaults before them, such as `tls`.
    const targetOf = async (id: string): Promise<Target> =>
        ({ connection: { id, name: id, tls: "off", ...connections.get(id) }, secrets: {} }) as Target;

    // Opens a new session for each call and closes it even if the work fails. Temporary tables and
    // session settings don't last until the next call.
    async function within<Result>(connection: string, work: (ask: AskRows) => Promise<Result>): Promise<Result> {
        const session = await openEngineSession(await targetOf(connection), () => {});
        try {
            return await work(askSession(session));
        } finally {
            await session.close();
        }
    }
    const run = (connection: string, statements: readonly string[]): Promise<void> =>
        within(connection, async (ask) => {
            // Runs in order and stops at the first failure, whose message then names the
            // statement. Earlier statements aren't undone here.
            for (const text of statements) {
                await ask({ text }).catch((error: Error) => {
                    throw new Error(`${error.message} in ${text}`, { cause: error });
                });
            }
        });
    return {
        engines: [...(connections.keys() as Iterable<EngineId>), "sqlite"],
        connections,
        targetOf,
        within,
        run,
        async make(engine, name, statements = []) {
            const id = `${engine} ${name}`;
            if (engine === "sqlite") {
                const file = join(folder, `${name}.db`);
                // SQLite takes an empty file for an empty database.
                writeFileSync(file, "");
                connections.set(id, { engine, file });
            } else {
                // The database must exist before a session can open in it, so this runs on the
                // server's own connection. The name isn't quoted: PostgreSQL turns it into lower
                // case, but the connection below uses it unchanged.
                await run(engine, [`create database ${name}`]);
                connections.set(id, { ...connections.get(engine), database: name });
            }
            await run(id, statements);
            return id;
        },
        end: () => rmSync(folder, { recursive: true, force: true }),
    };
}
