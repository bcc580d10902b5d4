/*
 * Checks how saving a changed table design ends on a real PostgreSQL server when a lock or a
 * broken connection gets in the way. One session holds a lock on the table while the designer
 * reads it, plans a column rename and tries to save it, first with a cancel and then without.
 * After the lock is released, a second designer saves the same plan through sessions that break
 * right after the commit.
 */
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, test } from "vitest";
import { databaseServer } from "../../tools/databaseServers.ts";
import { openWatchedSessions } from "../../tools/sessionTest.ts";
import { explorerProviders } from "../table-explorer/explorerProviders.ts";
import { createTableDesigner } from "./tableDesigner.ts";

/**
 * Awaited at the top level because runIf needs the result when the test is registered. Without a
 * server the test is skipped, so its body can rely on the port.
 */
const postgresql = await databaseServer("postgresql");

test.runIf(postgresql)(
    "a save that waits for a lock can be cancelled cleanly or gives up, and one whose answer is lost is recognised as done",
    async () => {
        const folder = mkdtempSync(join(tmpdir(), "pelquin-"));
        const connection = {
            id: "pg",
            name: "pg",
            engine: "pgsql",
            host: "127.0.0.1",
            port: postgresql!.port,
            user: "postgres",
            tls: "off",
        } as const;
        const sessions = openWatchedSessions(folder, { pg: { ...connection, database: "postgres" } });
        const designer = createTableDesigner({
            open: sessions.open,
            targetOf: async () => ({ connection, secrets: {} }),
            metaInfo: { restructured() {} },
        });
        const other = await sessions.open("pg");
        await other.query("create table waited_for (id int)");
        await other.query("begin");
        // Access share is the weakest table lock: others can still read the table, but renaming a
        // column needs an exclusive lock and has to wait. The lock lasts until the transaction
        // ends, hence the begin before it.
        await other.query("lock table waited_for in access share mode");

        const user = new AbortController();
        const place = { connection: "pg", schema: "public", name: "waited_for" };
        const quiet = { signal: new AbortController().signal, send: async () => {} };
        const { design } = await designer.read.lasting(quiet, place);
        // Only the name of the first column differs, so the plan is a rename of id to number.
        const after = { ...design!, columns: [{ ...design!.columns[0]!, name: "number" }] };
        const steps = await designer.plan.lasting(quiet, place, design, after);
        // The timer starts when the save first sends something, and 200 ms later the save should
        // be waiting for the lock. Further calls do no harm, since aborting twice has no effect.
        const call = { signal: user.signal, send: async () => void setTimeout(() => user.abort(), 200) };
        const sql = steps.map((step) => step.sql);
        const saved = await designer.save.lasting(call, place, design, after, sql);
        expect(saved).toMatchObject({ is: "refused", why: "You cancelled it.", done: 0, read: { design } });
        // Everybody else would have to wait behind a save that never gives up.
        expect(await designer.save.lasting(quiet, place, design, after, sql)).toMatchObject({
            is: "refused",
            why: expect.stringContaining("Another session is using the table."),
            done: 0,
        });
        // Releases the lock, or the next save would be refused as well.
        await other.query("rollback");

        // The server receives the commit, but the connection breaks before its answer arrives.
        let isLost = false;
        // Until the commit, sessions are wrapped so that they can break. Afterwards they are
        // passed on unchanged, so the designer can connect again and look at the table.
        const open: typeof sessions.open = async (...given) => {
            const session = await sessions.open(...given);
            return isLost
                ? session
                : {
                      ...session,
                      isLost: () => isLost,
                      async query(...asked) {
                          const answer = await session.query(...asked);
                          // The real query has been answered by now, so the server has committed
                          // before the session is closed and the error thrown.
                          isLost = asked[0] === explorerProviders.pgsql.commit;
                          if (isLost) {
                              await session.close();
                              throw new Error("The connection broke.");
                          }
                          return answer;
                      },
                  };
        };
        const unlucky = createTableDesigner({ open, targetOf: async () => ({ connection, secrets: {} }), metaInfo: { restructured() {} } });
        // The earlier plan still fits, because both refused saves left the table as it was.
        expect(await unlucky.save.lasting(quiet, place, design, after, sql)).toMatchObject({
            is: "saved",
            read: { design: { columns: [{ name: "number" }] } },
        });
        // The table is on the server and not in the temporary folder. If it stayed, creating it
        // would fail in the next run.
        await other.query("drop table waited_for");
        await other.close();
        await sessions.end();
        rmSync(folder, { recursive: true, force: true });
    },
);
