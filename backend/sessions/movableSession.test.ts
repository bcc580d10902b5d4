/*
 * Takes one session through a series of moves on a real PostgreSQL server: refused inside a
 * transaction, failed for an unknown database, then successful there and back. After each of the
 * first three it compares the result with the database the session reports, and at the end checks
 * the messages.
 */
import { expect, test } from "vitest";
import { databaseServer } from "../../tools/databaseServers.ts";
import { openMovableSession } from "./movableSession.ts";

const server = await databaseServer("postgresql");

test.runIf(server)("a script can switch its session to another database, except during a transaction", async () => {
    const connection = {
        id: "a",
        name: "A",
        engine: "pgsql",
        host: "127.0.0.1",
        port: server!.port,
        user: "postgres",
        tls: "off",
    } as const;
    const lost: string[] = [];
    const session = await openMovableSession({ connection: { ...connection, database: "postgres" }, secrets: {} }, (why) => lost.push(why));
    const told: string[] = [];
    const sink = {
        result: () => ({ add: () => undefined, end() {} }),
        message: ({ text }: { text: string }) => told.push(text),
        changed() {},
    };
    // `move` sends an empty text because a statement with a database is not run as SQL.
    const [run, move] = [(text: string) => session.run({ text }, sink), (database: string) => session.run({ text: "", database }, sink)];
    await run("create database moved_to");
    await run("begin");
    expect([await move("moved_to"), session.database()]).toEqual([false, "postgres"]);
    await run("commit");
    expect([await move("nowhere"), session.database()]).toEqual([false, "postgres"]);
    const { number } = session;
    expect([await move("moved_to"), session.database()]).toEqual([true, "moved_to"]);
    // PostgreSQL can't change the database of an open connection, so a new session with another
    // number took over.
    expect(session.number).not.toBe(number);
    expect(told).toEqual([
        "The session can't switch to moved_to while its transaction is open. Commit it or roll it back first.",
        'database "nowhere" does not exist',
        "Connected to moved_to. The following statements run there.",
    ]);
    // PostgreSQL refuses to drop the database that the session itself is in.
    await move("postgres");
    expect(await run("drop database moved_to with (force)")).toBe(true);
    // Replacing a session on purpose must not be reported as a loss.
    expect(lost).toEqual([]);
    await session.close();
});
