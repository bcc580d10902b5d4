/*
 * Checks on a real PostgreSQL server how `createKeptSessions` treats a session that is lost and a
 * query that is cancelled. All calls use the key "tab", so they share one kept session until it
 * has to be replaced.
 */
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, test } from "vitest";
import { Cancelled } from "../../desktop/cancelled.ts";
import { databaseServer } from "../../tools/databaseServers.ts";
import { openWatchedSessions } from "../../tools/sessionTest.ts";
import type { BackendSession } from "./backendSession.ts";
import { createKeptSessions } from "./keptSessions.ts";

/**
 * Awaited before the test is registered, because `runIf` must already know whether there is a
 * server.
 */
const server = await databaseServer("postgresql");

test.runIf(server)(
    "a session that the server ended is replaced for the next query, and cancelling one query doesn't affect the others",
    async () => {
        const folder = mkdtempSync(join(tmpdir(), "pelquin-"));
        const connection = { engine: "pgsql", host: "127.0.0.1", port: server!.port, user: "postgres", database: "postgres" } as const;
        const sessions = openWatchedSessions(folder, { shop: connection });
        const kept = createKeptSessions(60_000);
        const open = (): Promise<BackendSession> => sessions.open("shop");
        // Hands out the kept session itself, so that the test can watch it being lost.
        const session = await kept.within("tab", open, async (own) => own);
        const [[number]] = (await session.rows("select pg_backend_pid()")) as [[string]];
        const other = await sessions.open("shop");
        await other.query(`select pg_terminate_backend(${number})`);
        await other.close();
        // The news of the ended connection arrives some time after the other session's query has
        // returned, hence the polling.
        await expect.poll(session.isLost).toBe(true);
        // A ping reports the loss and doesn't open a new session; the next `within` does.
        await expect(kept.ping("tab")).rejects.toThrow();
        expect(await kept.within("tab", open, (next) => next.rows("select 1"))).toEqual([["1"]]);

        const stopped = new AbortController();
        // Neither query is awaited yet, so the second is already waiting for the session when the
        // first is aborted.
        const slow = kept.within("tab", open, (next) => next.rows("select pg_sleep(60)", { signal: stopped.signal }));
        const waiting = kept.within("tab", open, (next) => next.rows("select 2"));
        stopped.abort(new Cancelled());
        await expect(slow).rejects.toThrow(Cancelled);
        expect(await waiting).toEqual([["2"]]);
        await kept.close("tab");
        await sessions.end();
        rmSync(folder, { recursive: true });
    },
);
