/*
 * Tests that a script of structure changes leaves nothing behind when one of its statements fails.
 * For PostgreSQL and SQLite, the script runs in real databases, first through the engine's own
 * console programs and then in a tab, and the tables that exist afterwards are counted. For SQL
 * Server, a scripted server imitates transactions, errors and NOEXEC, and records which statements
 * would have become permanent.
 */
import { spawnSync } from "node:child_process";
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, expect, test } from "vitest";
import type { EngineId } from "../../language/engines.ts";
import { planRun } from "../../language/console/consoleRun.ts";
import { say, startScriptedSqlServer, textRows } from "../../tools/scriptedSqlServer.ts";
import { openWatchedSessions, type WatchedSessions } from "../../tools/sessionTest.ts";
import { hasProgram } from "../../tools/setup.mjs";
import { openTestDatabases } from "../../tools/testDatabases.ts";
import { structureScript } from "./structureScript.ts";

const databases = await openTestDatabases();
const folder = mkdtempSync(join(tmpdir(), "pelquin-"));
afterAll(() => {
    databases.end();
    rmSync(folder, { recursive: true, force: true });
});

/** Runs a script in a tab, as the window does. */
async function runInTab(sessions: WatchedSessions, engine: EngineId, script: string): Promise<string[]> {
    const { transaction } = sessions.seen("tab").state;
    // The plan depends on whether the tab is already in a transaction, so the state is read just
    // before. The scripts need no answers from the user and no files.
    const steps = await planRun(
        { text: script, engine },
        {
            ask: async () => undefined,
            read: () => Promise.reject(new Error("No files.")),
            variables: new Map(),
            isInTransaction: transaction !== "none",
        },
    );
    const { entries } = await sessions.run(
        "tab",
        ...steps!.map(({ text, goesOn, rollsBack, times }) => ({ text, goesOn, rollsBack, times })),
    );
    return entries.flatMap((entry) => (entry.kind === "message" ? entry.text : []));
}

/** The second statement is refused. */
const refused = ["create table one (n integer)", "create table one (n integer)", "create table two (n integer)"];

/** Commands that run a script in the engine's own console, which stops at errors or goes on. */
function consoles(engine: EngineId, { port, database, file }: { port?: number; database?: string; file?: string }): string[][] {
    const psql = ["psql", "-h", "127.0.0.1", "-p", String(port), "-U", "postgres", "-d", database!];
    // By default, psql goes on after an error, so it's tried both ways. The setting
    // ON_ERROR_STOP=1 makes it stop at the first one.
    return engine === "pgsql" ? [psql, [...psql, "-v", "ON_ERROR_STOP=1"]] : [["sqlite3", file!]];
}

// MySQL is left out because it commits implicitly at each CREATE TABLE, so there would be nothing
// to roll back.
test.each(databases.engines.filter((engine) => engine !== "mysql"))("a script that fails changes nothing: %s", async (engine) => {
    const id = await databases.make(engine, "half_changed");
    const connection = databases.connections.get(id)!;
    const tables = `select count(*) from ${engine === "pgsql" ? "pg_tables where tablename" : "sqlite_schema where name"} in ('one', 'two')`;
    const count = async (): Promise<number> => databases.within(id, async (ask) => Number((await ask({ text: tables }))[0]![0]));
    const script = structureScript(engine, refused);

    // Consoles that aren't installed are skipped. The run in a tab below happens in any case.
    for (const [program, ...given] of consoles(engine, connection).filter(([name]) => hasProgram(name))) {
        const { stderr } = spawnSync(program!, given, { input: script, encoding: "utf8" });
        expect(stderr).toContain("already exists");
        // This also ensures that the next program starts without the tables. Otherwise its first
        // statement would already fail.
        expect(await count()).toBe(0);
    }

    const sessions = openWatchedSessions(folder, { [id]: connection });
    await sessions.handlers.connect("tab", id);
    const log = await runInTab(sessions, engine, script);
    expect(log.at(-1)).toMatch(/nothing that it changed is kept|isn't committed is rolled back/);
    // Ends a transaction that the failed script may have left open in the tab, so that the count
    // shows only what was committed.
    await sessions.run("tab", "rollback");
    expect(await count()).toBe(0);
    if (engine === "sqlite") {
        // The user's own transaction stays as it is.
        await sessions.run("tab", "begin", "create table two (n integer)");
        await runInTab(sessions, engine, script);
        await sessions.run("tab", "commit");
        // Exactly 1 means that only the user's table `two` exists. It would be 0 if the script had
        // rolled back the user's transaction, and 2 if its table `one` had been kept as well.
        expect(await count()).toBe(1);
    }
    await sessions.end();
});

/**
 * Runs scripts on a SQL Server that knows what it needs for them. Returns the changes that became permanent, and whether a transaction is
 * still open.
 */
async function keptChanges(scripts: readonly string[]): Promise<{ kept: string[]; isOpen: boolean }[]> {
    let kept: string[] = [];
    // Holds the statements of the open transaction, or undefined if there is none. They move to
    // `kept` only at a commit, and a rollback discards them.
    let open: string[] | undefined;
    let executes = true;
    let hasFailed = false;
    const end = (how: "commit" | "rollback"): Buffer => {
        kept.push(...(how === "commit" ? open! : []));
        open = undefined;
        return say.transactionEnds(how);
    };
    function answerTo(statement: string): Buffer[] {
        const isChecked = statement.startsWith("IF @@ERROR <> 0 AND");
        const wasWrong = hasFailed;
        hasFailed = false;
        if (statement === "BEGIN TRANSACTION") {
            open = [];
            return [say.transactionBegins(1)];
        }
        if (statement === "COMMIT TRANSACTION") {
            return [end("commit")];
        }
        if (isChecked || statement === "ROLLBACK") {
            // A plain ROLLBACK ends any open transaction, but the check does so only after a
            // failure. Without an open transaction, both do nothing.
            return open && (wasWrong || !isChecked) ? [end("rollback")] : [];
        }
        if (statement === "IF @@TRANCOUNT = 0 SET NOEXEC ON") {
            executes = open !== undefined;
        } else if (statement.includes("refused")) {
            hasFailed = true;
        } else if (!statement.startsWith("SET")) {
            // Outside a transaction, a statement is permanent at once. So if a refused ALTER has
            // ended the transaction, a later change that still ran would show up in `kept`.
            (open ?? kept).push(statement);
        }
        return [];
    }
    const server = await startScriptedSqlServer((batch) => {
        if (batch === "SELECT 1") {
            // While NOEXEC is on, the server returns no row for this query, just as it runs
            // nothing else.
            return executes ? textRows([""], ["1"]) : say.done({ last: true });
        }
        const answer: Buffer[] = [];
        for (const statement of batch.split(";").map((text) => text.trim())) {
            // This must come before the skipping below, or NOEXEC could never be turned off again.
            executes ||= statement === "SET NOEXEC OFF";
            if (!executes || statement === "") {
                continue;
            }
            answer.push(...answerTo(statement));
            if (hasFailed) {
                answer.push(say.message(50_000, 16, "Refused."));
                // A refused ALTER takes the whole transaction with it, while a refused CREATE VIEW
                // leaves it open, so the script itself must roll back.
                if (statement.startsWith("ALTER") && open) {
                    answer.push(end("rollback"));
                }
                // After an error in a procedure, the batch goes on.
                if (!statement.startsWith("EXEC")) {
                    break;
                }
            }
        }
        return Buffer.concat([...answer, say.done({ last: true, failed: hasFailed })]);
    });
    const sessions = openWatchedSessions(folder, { s: { engine: "mssql", host: "127.0.0.1", port: server.port, user: "sa" } });
    await sessions.handlers.connect("tab", "s");
    const found: { kept: string[]; isOpen: boolean }[] = [];
    for (const script of scripts) {
        // Only the record is cleared. An open transaction, NOEXEC and the last error carry over to
        // the next script, as they all run in the same session.
        kept = [];
        await runInTab(sessions, "mssql", script);
        found.push({ kept, isOpen: open !== undefined });
    }
    await sessions.end();
    server.end();
    return found;
}

test.each([
    ["a change that the server rolls back", "ALTER TABLE refused"],
    ["a view that doesn't compile, which rolls nothing back", "CREATE VIEW refused AS SELECT missing"],
    ["a refused call of a system procedure, after which the batch goes on", "EXEC sp_rename N'refused', N'a'"],
])("a script for SQL Server with %s changes nothing, whether its console stops or goes on", async (_, statement) => {
    const changes = ["ALTER TABLE a DROP CONSTRAINT b", statement, "ALTER TABLE a ADD c int"];
    // The same changes without the refused word must all be kept. This shows that the empty
    // results come from the failure, and that the session still works after the two failed
    // scripts.
    const good = changes.map((change) => change.replace("refused", "good"));
    const script = structureScript("mssql", changes);
    const goesOn = ":on error ignore\n";
    expect(await keptChanges([script, goesOn + script, structureScript("mssql", good)])).toEqual([
        { kept: [], isOpen: false },
        { kept: [], isOpen: false },
        { kept: good, isOpen: false },
    ]);
});
