/*
 * Runs the session task inside the test process, giving it orders and collecting its reports in an
 * array. The first test puts a relay between the task and a real PostgreSQL server, so that it can
 * withhold traffic and see what was sent. The second replaces the Oracle engine with a stub that
 * records its statements. Orders return before their work is done, so each step polls the reports
 * before the next.
 */
import { mkdtempSync, rmSync } from "node:fs";
import { connect, createServer, type AddressInfo, type Socket } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, expect, test, vi } from "vitest";
import { databaseServer } from "../../tools/databaseServers.ts";
import type { EngineSession } from "./engineSession.ts";
import { engineSessions } from "./engineSessions.ts";
import type { SessionReport } from "./protocol.ts";
import sessionTask from "./sessionTask.ts";

/**
 * Awaited at the top level because `runIf` needs the answer while the tests are being collected.
 */
const server = await databaseServer("postgresql");
afterAll(() => {
    vi.useRealTimers();
});

/** Makes the clock jump, as if the computer had been asleep. */
const sleep = (): void => void vi.useFakeTimers({ toFake: ["Date"], now: Date.now() + 31_000 });

test.runIf(server)("nothing is sent into a silent connection: a tab's session waits for the server, any other is lost", async () => {
    // The task shares this process, so a call of `process.exit` must have no effect here.
    vi.spyOn(process, "exit").mockImplementation((() => {}) as never);
    let isSilent = false;
    let sent = "";
    const held: (() => void)[] = [];
    // Silence holds data back in both directions without closing a socket, so neither side sees a
    // disconnect.
    const pass = (to: Socket, data: Buffer): void => void (isSilent ? held.push(() => to.write(data)) : to.write(data));
    const relay = createServer((client) => {
        const real = connect(server!.port, "127.0.0.1");
        client.on("data", (data) => {
            // Recorded before `pass` may hold it, so `sent` shows what the task wrote, even if the
            // server never got it. Latin-1 turns each byte into one character, which keeps SQL
            // text searchable among binary data.
            sent += data.toString("latin1");
            pass(real, data);
        });
        real.on("data", (data) => pass(client, data));
    }).listen(0, "127.0.0.1");
    // The system picks the port, which `address()` knows only once the relay is listening.
    await new Promise((resolve) => {
        relay.once("listening", resolve);
    });
    const { port } = relay.address() as AddressInfo;
    const reports: SessionReport[] = [];
    const last = (): string | undefined => reports.at(-1)?.is;
    const order = sessionTask(async (report) => void reports.push(report));
    const query = { do: "query", statement: { text: "select 'once'" } } as const;
    const connection = { id: "a", name: "A", engine: "pgsql", host: "127.0.0.1", port, user: "postgres", tls: "off" } as const;
    order({ do: "open", target: { connection, secrets: {} } });
    await expect.poll(last).toBe("opened");
    sleep();
    // The clock has jumped but the server still answers, so the session must survive.
    order(query);
    await expect.poll(last).toBe("answered");
    const folder = mkdtempSync(join(tmpdir(), "pelquin-"));
    isSilent = true;
    sent = "";
    sleep();
    order({ do: "run", run: 1, statements: [{ text: "create temp table once()" }], folder });
    // The warning comes after 5 s of silence, so the poll may take 10 s.
    await expect
        .poll(() => reports.at(-1), { timeout: 10_000 })
        .toMatchObject({
            is: "entry",
            entry: { severity: "warning", text: expect.stringContaining("hasn't answered for 5 s") as string },
        });
    expect(sent).not.toContain("once");
    expect(reports.at(-2)).toEqual({ is: "silence", isOver: false });
    isSilent = false;
    // Releases the held data in its original order; the waiting statement can then be sent.
    held.splice(0).forEach((go) => go());
    await expect.poll(last).toBe("ran");
    expect(reports.at(-1)).toMatchObject({ failed: false });
    expect(sent).toContain("once");
    rmSync(folder, { recursive: true });

    isSilent = true;
    sent = "";
    sleep();
    // Unlike the run above, a query isn't kept waiting: the session is reported as lost.
    order(query);
    await expect.poll(last).toBe("lost");
    expect(reports.at(-1)).toMatchObject({ why: "The server hasn't answered for 5 s, so the statement was not sent.", wasIdle: true });
    expect(sent).not.toContain("once");
    relay.close();
});

test("a script continues after an Oracle program that doesn't compile, but counts as failed", async () => {
    const run: string[] = [];
    const session: Partial<EngineSession> = {
        async run({ text }, sink) {
            run.push(text);
            if (text.startsWith("create")) {
                sink.message({ severity: "error", text: "PLS-00201" });
            }
            // The statement succeeds despite its error message, so only the message can make the
            // run count as failed.
            return true;
        },
        transaction: () => "none",
        database: () => "HR",
    };
    vi.spyOn(engineSessions, "oracle").mockResolvedValue(async () => session as never);
    const reports: SessionReport[] = [];
    const order = sessionTask(async (report) => void reports.push(report));
    order({ do: "open", target: { connection: { id: "o", name: "O", engine: "oracle" }, secrets: {} } });
    order({ do: "run", run: 1, statements: [{ text: "create procedure p is begin x; end;" }, { text: "commit" }], folder: "" });
    await expect.poll(() => reports.at(-1)).toMatchObject({ is: "ran", failed: true });
    expect(run).toEqual(["create procedure p is begin x; end;", "commit"]);

    // WHENEVER SQLERROR EXIT ROLLBACK
    const rollsBack = true;
    // Changes the object that the open session already uses, so no second "open" is needed. `push`
    // returns the new length, which is above 0, so only "insert" fails.
    Object.assign(session, {
        run: async ({ text }: { text: string }) => run.push(text) > 0 && text !== "insert",
        transaction: () => (run.at(-1) === "ROLLBACK" ? "none" : "open"),
    });
    order({ do: "run", run: 2, statements: ["update", "insert", "commit"].map((text) => ({ text, rollsBack })), folder: "" });
    await expect.poll(() => reports.at(-1)).toMatchObject({ is: "ran", failed: true, standing: { transaction: "none" } });
    // Skips the first run's two statements. The failed "insert" keeps "commit" from running, and
    // the task itself adds the "ROLLBACK".
    expect(run.slice(2)).toEqual(["update", "insert", "ROLLBACK"]);
});
