import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, test } from "vitest";
import { databaseServer } from "../../tools/databaseServers.ts";
import { openWatchedSessions } from "../../tools/sessionTest.ts";
import { createTableDesigner } from "./tableDesigner.ts";

const postgresql = await databaseServer("postgresql");

test.runIf(postgresql)("a save that waits for others is cancelled in good order", async () => {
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
    await other.query("lock table waited_for in access share mode");

    const user = new AbortController();
    const place = { connection: "pg", schema: "public", name: "waited_for" };
    const quiet = { signal: new AbortController().signal, send: async () => {} };
    const { design } = await designer.read.lasting(quiet, place);
    const after = { ...design!, columns: [{ ...design!.columns[0]!, name: "number" }] };
    const steps = await designer.plan.lasting(quiet, place, design, after);
    const call = { signal: user.signal, send: async () => void setTimeout(() => user.abort(), 200) };
    const saved = await designer.save.lasting(
        call,
        place,
        design,
        after,
        steps.map(({ sql }) => sql),
    );
    expect(saved).toMatchObject({ is: "refused", why: "You cancelled it.", done: 0, read: { design } });
    await other.query("rollback");
    await other.query("drop table waited_for");
    await other.close();
    await sessions.end();
    rmSync(folder, { recursive: true, force: true });
});
