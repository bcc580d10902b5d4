/*
 * Runs the Agent provider against a scripted server on the local machine. Each test states what
 * the server returns for a question, as rows or as an error number, then asks or changes something
 * through `agents` and checks the answer or the calls that the server received. Whatever a test
 * opens is registered in the shared `endings` list and closed after it.
 */
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, expect, test } from "vitest";
import { exampleAgent } from "../../tools/exampleAgent.ts";
import { startScriptedAgent, type AgentRows, type AgentScript } from "../../tools/scriptedAgent.ts";
import { openWatchedSessions } from "../../tools/sessionTest.ts";
import { createAgentSessions, type AgentSessions } from "./agentSessions.ts";
import { mssqlAgentProvider } from "./providers/mssqlAgentProvider.ts";

const endings: (() => Promise<void>)[] = [];
// `splice(0)` empties the list while handing over its entries, so a later test doesn't end the
// same server twice.
afterEach(async () => {
    for (const end of endings.splice(0)) {
        await end();
    }
});

async function agentsOf(script: AgentScript): Promise<AgentSessions> {
    const folder = mkdtempSync(join(tmpdir(), "pelquin-"));
    const server = await startScriptedAgent(script);
    const connection = { engine: "mssql", host: "127.0.0.1", port: server.port, user: "anna" } as const;
    const sessions = openWatchedSessions(folder, { s: connection });
    // The sessions end first, while their server is still there, and the folder is removed last.
    endings.push(async () => {
        await sessions.end();
        server.end();
        rmSync(folder, { recursive: true });
    });
    const targetOf = async (id: string) => ({ connection: { ...connection, id, name: id }, secrets: {} });
    return createAgentSessions({ open: sessions.open, targetOf });
}

test("jobs are listed with their state, their runs and the steps of a failed run, by the server's clock", async () => {
    const agents = await agentsOf({ tables: exampleAgent });
    // Without the jobs, the rest can be compared with `toEqual`, which would also fail on an
    // additional value such as `grant`.
    const { jobs, ...server } = await agents.ask("s", mssqlAgentProvider.list);
    expect(server).toEqual({ now: "2027-01-01T09:41:07", offset: "+01:00", isAgentRunning: true });
    const byName = Object.fromEntries(jobs.map((job) => [job.name, job]));
    // 2530 seconds are 42 minutes and 10 seconds, which the Agent writes as 4210.
    expect(byName["Month end"]).toMatchObject({
        outcome: 0,
        lastRun: "2026-12-31T23:30:00",
        took: 2530,
        nextRun: "2027-01-29T23:30:00",
        stepCount: 4,
    });
    expect(byName["Price import"]).toMatchObject({ running: { since: "2027-01-01T09:30:00", lastStep: 1 } });
    // The key has to be missing altogether; one that is present but undefined would fail here.
    expect(byName["Backup log"]).not.toHaveProperty("running");
    expect(byName["Move old orders"]).not.toHaveProperty("lastRun");
    const { entries } = await agents.ask("s", (ask) => mssqlAgentProvider.history(ask, "A5"));
    expect(entries[1]).toMatchObject({ step: 3, name: "Write archive", outcome: 0, started: "2027-01-01T00:12:06", took: 4, code: 2627 });
});

test("a login that may not read the tables uses the procedures, and one without any rights is told what to grant", async () => {
    const [told] = (exampleAgent.job as (id: string) => AgentRows)("A5");
    // Numbers stand for server errors. 229 is a refused right, which makes `askIn` try the
    // procedure if the question has one. 300 isn't treated as a refused right, and `agent` has no
    // procedure anyway, so `isAgentRunning` is missing below.
    const refused = { job: 229, jobs: 229, history: 229, allSchedules: 229, agent: 300, proxies: 229, operators: 229 };
    const agents = await agentsOf({
        tables: { ...exampleAgent, ...refused },
        procedures: {
            jobs: [
                {
                    job_id: "B1",
                    name: "Own job",
                    enabled: 1,
                    last_run_date: 20270101,
                    last_run_time: 500,
                    last_run_outcome: 1,
                    next_run_date: 20270102,
                    next_run_time: 500,
                    current_execution_status: 1,
                    current_execution_step: "2 (Load)",
                    has_step: 3,
                },
            ],
            job: [{ ...told, notify_level_page: 0, notify_page_operator: "(unknown)" }],
            proxies: [{ proxy_id: 3, name: "Reports", credential_identity: "SHOP\\reports", enabled: 1, description: null }],
            operators: 229,
            history: [
                {
                    instance_id: 1,
                    step_id: 0,
                    step_name: "(Job outcome)",
                    run_status: 1,
                    run_date: 20270101,
                    run_time: 500,
                    run_duration: 260304,
                },
            ],
        },
    });
    // `allSchedules` is refused and has no procedure, so the next run comes from the job's own
    // row. "2 (Load)" is reduced to step 2, and `since` is missing because this row has no start
    // time.
    const list = await agents.ask("s", mssqlAgentProvider.list);
    expect(list).not.toHaveProperty("isAgentRunning");
    expect(list.jobs).toEqual([
        {
            id: "B1",
            name: "Own job",
            enabled: true,
            lastRun: "2027-01-01T00:05:00",
            outcome: 1,
            nextRun: "2027-01-02T00:05:00",
            running: { step: 2 },
            stepCount: 3,
        },
    ]);
    // 26 × 3600 + 3 × 60 + 4 = 93,784 seconds.
    expect(await agents.ask("s", (ask) => mssqlAgentProvider.history(ask, "B1"))).toMatchObject({ entries: [{ took: 93_784 }] });

    // The procedure's name for "no operator" isn't shown as one.
    expect(await agents.ask("s", (ask) => mssqlAgentProvider.read(ask, "A5"))).toMatchObject({
        emailOperator: "Warehouse office",
        pageOperator: "",
    });

    // Operators are refused both as a table and as a procedure, yet the other offers still arrive.
    expect(await agents.ask("s", mssqlAgentProvider.offers)).toMatchObject({ proxies: [{ id: 3, name: "Reports" }], operators: [] });

    // With the procedure for jobs refused as well, the list is empty and `grant` names the
    // connected user.
    const without = await agentsOf({ tables: { ...exampleAgent, ...refused }, procedures: { jobs: 229 } });
    expect(await without.ask("s", mssqlAgentProvider.list)).toMatchObject({
        jobs: [],
        grant: expect.stringContaining("ADD MEMBER [anna]"),
    });
});

test("a save takes effect in full or not at all, sends its values as parameters, and never overwrites someone else's changes", async () => {
    // Collects the calls with their values, and also the COMMIT or ROLLBACK that ends a
    // transaction.
    const sent: [string, string[]][] = [];
    // Within the statement's text, this would end the literal and start a new statement. As a
    // parameter it has to arrive unchanged.
    const evil = "x'; DROP TABLE y; --";
    // Read through a function below, so a save sees the value of that moment, while `version`
    // stays at 4.
    let lockedVersion = 4;
    const agents = await agentsOf({
        tables: { ...exampleAgent, version: [{ version_number: 4 }], lockedVersion: () => [{ version_number: lockedVersion }] },
        called(call, values) {
            sent.push([call, values]);
            return values.includes("refuse me") ? 14262 : undefined;
        },
    });
    const job = await agents.ask("s", (ask) => mssqlAgentProvider.read(ask, "A5"));
    // The renaming comes last because both calls refer to the job by its old name.
    const save = (known: typeof job, name: string) =>
        agents.change("s", (ask, session) =>
            mssqlAgentProvider.save(session, ask, { id: "A5", job: known }, [
                { does: "change", procedure: "sp_update_jobstep", values: { job_name: "Month end", step_id: 3, command: evil } },
                { does: "change", procedure: "sp_update_job", values: { job_name: "Month end", new_name: name } },
            ]),
        );
    expect(await save(job, "Close")).toMatchObject({ is: "saved", id: "A5" });
    expect(sent).toEqual([
        ["sp_update_jobstep @job_name = @p1, @step_id = @p2, @command = @p3", ["Month end", "3", evil]],
        ["sp_update_job @job_name = @p1, @new_name = @p2", ["Month end", "Close"]],
        ["COMMIT", []],
    ]);
    // The second call is refused after the first has gone through, so the rollback has to undo a
    // step that was already changed.
    await expect(save(job, "refuse me")).rejects.toThrow("Refused by 14262.");
    expect(sent.at(-1)).toEqual(["ROLLBACK", []]);
    sent.length = 0;
    // The known description differs from the server's, so the save returns the job as it is now
    // and sends nothing, not even a ROLLBACK.
    expect(await save({ ...job, description: "as it was before" }, "Close")).toMatchObject({ is: "changed", job: { description: "" } });
    expect(sent).toEqual([]);
    // Someone adds a step just before the calls, which refer to steps by number.
    lockedVersion = 5;
    // The job's fields still equal the known ones here. Only the number read under the lock, 5
    // instead of 4, reveals the change.
    expect(await save(job, "Close")).toMatchObject({ is: "changed" });
    expect(sent).toEqual([["ROLLBACK", []]]);
    lockedVersion = 4;

    // Of two simultaneous changes, neither gets into the other's transaction.
    sent.length = 0;
    // `allSettled` waits for both, although the first save is meant to fail. The second one's
    // calls may start only after the first has rolled back.
    await Promise.allSettled([save(job, "refuse me"), save(job, "Close")]);
    expect(sent.map(([name]) => name.split(" ")[0])).toEqual([
        "sp_update_jobstep",
        "sp_update_job",
        "ROLLBACK",
        "sp_update_jobstep",
        "sp_update_job",
        "COMMIT",
    ]);
});
