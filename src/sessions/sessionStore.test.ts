/*
 * Checks `endTransaction` with a scripted SQL Server behind the real session back end and the
 * window's store. The server counts nested transactions and can be told to ignore COMMIT. The
 * first commit must therefore report that the transaction is still open, and the second must close
 * both levels.
 */
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, test } from "vitest";
import type { SavedConnection } from "../../backend/connections/savedConnection.ts";
import { createProcesses } from "../../backend/processes/processes.ts";
import { registerSessionIpcHandlers } from "../../backend/sessions/ipcHandlers.ts";
import { createSessions } from "../../backend/sessions/sessions.ts";
import { openBackend } from "../../tools/backendTest.ts";
import { say, startScriptedSqlServer } from "../../tools/scriptedSqlServer.ts";
import { processProgram } from "../../tools/sessionTest.ts";
import { backend } from "../backend/index.ts";
import { useConnectionStore } from "../connections/connectionStore.ts";
import { connectSession, endTransaction, followSessions, forgetSession, runEnded, runStatements, useSessionStore } from "./sessionStore.ts";

test("a nested SQL Server transaction is committed completely, unless the server executes nothing", async () => {
    const folder = mkdtempSync(join(tmpdir(), "pelquin-"));
    let levels = 0;
    // While this is false, a COMMIT is answered without an error but changes nothing.
    let executes = false;
    const server = await startScriptedSqlServer((batch) => {
        const parts: Buffer[] = [];
        if (batch.startsWith("BEGIN TRAN")) {
            levels++;
            // Only the outermost BEGIN TRAN reports a new transaction; a nested one just raises
            // the count.
            parts.push(...(levels === 1 ? [say.transactionBegins(1)] : []), say.done({ rows: 1, kind: "update" }));
        } else if (batch.startsWith("COMMIT") && executes) {
            // The loop closes all levels, while a plain COMMIT would take 2 down to 1 and leave
            // the transaction open. This is how the test tells them apart.
            levels = batch.includes("WHILE @@TRANCOUNT > 0 COMMIT") ? 0 : levels - 1;
            parts.push(...(levels === 0 ? [say.transactionEnds("commit")] : []));
        }
        // Every batch gets a final "done", even an unknown one, so that its run can end.
        return Buffer.concat([...parts, say.done({ last: true })]);
    });
    const processes = createProcesses(processProgram);
    const sessions = createSessions({
        processes,
        home: folder,
        targetOf: async (id) => ({
            connection: { id, engine: "mssql", name: id, host: "127.0.0.1", port: server.port, user: "sa", tls: "off" },
            secrets: { password: "x" },
        }),
    });
    const connection: SavedConnection = { id: "shop", engine: "mssql", name: "shop" };
    // `endTransaction` looks up the engine here. Without "mssql" it would send a plain COMMIT.
    useConnectionStore.setState({ connections: [connection] });
    const end = await openBackend(backend, (ipc) => registerSessionIpcHandlers(ipc, sessions));
    // Needed before the first run: the store learns of states only through this, and `runEnded`
    // reads them there.
    followSessions();
    await connectSession("tab", "shop");
    // Each round opens one more level, so two are open afterwards.
    for (let time = 0; time < 2; time++) {
        await runStatements("tab", [{ text: "BEGIN TRAN; UPDATE stock SET n = 1" }]);
        await runEnded("tab");
    }
    expect(levels).toBe(2);
    // The run itself succeeds, but the session's state still shows a transaction, which makes the
    // result false.
    expect(await endTransaction("tab", "commit")).toBe(false);
    executes = true;
    expect(await endTransaction("tab", "commit")).toBe(true);
    expect(levels).toBe(0);
    await forgetSession("tab");
    expect(useSessionStore.getState().sessions.size).toBe(0);
    await sessions.end();
    await end();
    await processes.end();
    server.end();
    rmSync(folder, { recursive: true });
});
