import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, test } from "vitest";
import { databaseServer } from "../../tools/databaseServers.ts";
import { openWatchedSessions } from "../../tools/sessionTest.ts";
import { createKeptSessions } from "./keptSessions.ts";

const server = await databaseServer("postgresql");

test.runIf(server)("a session that the server has ended meanwhile costs the next question nothing", async () => {
    const folder = mkdtempSync(join(tmpdir(), "pelquin-"));
    const connection = { engine: "pgsql", host: "127.0.0.1", port: server!.port, user: "postgres", database: "postgres" } as const;
    const sessions = openWatchedSessions(folder, { shop: connection });
    const kept = createKeptSessions(sessions.open, 60_000);
    const session = await kept.within("tab", "shop", undefined, async (own) => own);
    const [[own]] = (await session.rows("select pg_backend_pid()")) as [[string]];
    const other = await sessions.open("shop");
    await other.query(`select pg_terminate_backend(${own})`);
    await other.close();
    await expect.poll(session.isLost).toBe(true);
    expect(await kept.within("tab", "shop", undefined, (next) => next.rows("select 1"))).toEqual([["1"]]);
    await kept.close("tab");
    await sessions.end();
    rmSync(folder, { recursive: true });
});
