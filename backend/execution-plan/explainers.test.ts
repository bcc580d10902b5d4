/*
 * Checks which statements estimating or running with a plan sends to SQL Server and Oracle, and
 * what the user is told. A fake session logs each text and chooses its answer from that text,
 * while recordRun collects what reaches the sink. The log lives as long as its session, so tests
 * with several calls empty it or skip entries.
 */
import { expect, test } from "vitest";
import type { EngineId } from "../../language/engines.ts";
import { errorsIn } from "../../tools/sqlErrors.ts";
import { recordRun } from "../../tools/recordRun.ts";
import type { Cell, EngineSession } from "../sessions/engineSession.ts";
import { estimatePlan, runWithPlan } from "./explainers.ts";

/** These servers aren't available here. This test double records what it is sent, and answers as the server's documentation describes. */
function sessionOf(server: string, answers: (text: string) => Record<string, Cell>[] | false, transaction: "none" | "open") {
    const sent: string[] = [];
    const session = {
        server,
        transaction: () => transaction,
        async run({ text }, sink) {
            sent.push(text);
            // False makes the statement fail, an empty list lets it succeed without a result, and
            // rows become one result.
            const rows = answers(text);
            if (rows && rows.length > 0) {
                // The first row's keys name the columns for all rows, so each row needs the same
                // keys in the same order.
                const result = sink.result(Object.keys(rows[0]!).map((name) => ({ name, type: "plan", kind: "text" })));
                rows.forEach((row) => void result.add(Object.values(row)));
                result.end("complete");
            }
            return rows !== false;
        },
    } as Partial<EngineSession> as EngineSession;
    return { sent, session };
}

/**
 * Only the text under test goes through explain, which gets the plain session. Its own statements
 * therefore aren't explained again.
 */
const explained = (engine: EngineId, session: EngineSession, explain: typeof estimatePlan, text: string) =>
    recordRun({ ...session, run: (statement, sink) => explain(engine, session, statement, sink) }, text);

test("SQL Server always stops returning plans, even if a late cancel hits the statement that turns them off", async () => {
    // Counts attempts to turn the setting off: the first sees 0 and fails, the second sees 1 and
    // works, within runSurely's three tries.
    let cancels = 0;
    const { sent, session } = sessionOf(
        "SQL Server 2022",
        (text) => (text === "select 1" || (text.endsWith("OFF") && cancels++ < 1) ? false : []),
        "none",
    );
    expect(await explained("mssql", session, estimatePlan, "select 1")).toEqual({ worked: false, told: [] });
    expect(sent).toEqual(["SET SHOWPLAN_XML ON", "select 1", "SET SHOWPLAN_XML OFF", "SET SHOWPLAN_XML OFF"]);
});

/**
 * The space after v$sql keeps that branch from catching v$sql_plan_statistics_all, which the last
 * pattern answers. Other texts succeed without rows.
 */
const oracleRows = (text: string): Record<string, Cell>[] =>
    text.includes("v$parameter")
        ? [{ VALUE: "TYPICAL" }]
        : text.includes("from v$sql ")
          ? [{ SQL_ID: "7h35uxf5uhmm1", CHILD_NUMBER: "0" }]
          : /from (?:sys\.plan_table\$|v\$sql_plan)/.test(text)
            ? [{ ID: "0", OPERATION: "SELECT STATEMENT" }]
            : [];

test("Oracle's estimated plan leaves no transaction and no rows, and its real plan restores the level of statistics", async () => {
    for (const transaction of ["none", "open"] as const) {
        const { sent, session } = sessionOf("Oracle 19.21", oracleRows, transaction);
        const { told } = await explained("oracle", session, estimatePlan, "select 1 from dual");
        expect(told).toMatchObject([
            {
                columns: [{ type: "plan", kind: "json" }, { name: "statement" }],
                rows: [[expect.stringContaining("plan_table"), "select 1 from dual"]],
            },
        ]);
        // Oracle gets no begin, so EXPLAIN PLAN is sent first unless a transaction is open. Then a
        // savepoint precedes it, and going back there keeps earlier changes.
        expect(sent.at(-1)).toBe(transaction === "none" ? "rollback" : "rollback to savepoint pelquin_plan");
        expect(sent[transaction === "none" ? 0 : 1]).toMatch(
            /^explain plan set statement_id = '\w+' into sys\.plan_table\$ for select 1 from dual$/,
        );
    }
    const { sent, session } = sessionOf("Oracle 19.21", oracleRows, "none");
    await explained("oracle", session, estimatePlan, "select json_object(':x':1) from t where a = :id and b in (:B1, :ID)");
    // :id and :ID are one variable and become :1, and :B1 becomes :2, padded to the old length so
    // that later text keeps its position. The :1 after a string belongs to the JSON object and
    // stays.
    expect(sent.shift()).toContain("for select json_object(':x':1) from t where a = :1  and b in (:2 , :1 )");
    sent.length = 0;
    await explained("oracle", session, runWithPlan, "select 1 from dual");
    // Entry 0 reads the current level. Its answer, TYPICAL, is what gets restored.
    expect(sent.slice(1, 4)).toEqual([
        "alter session set statistics_level = all",
        expect.stringMatching(/^\/\* plan \w+ \*\/ select 1 from dual$/),
        "alter session set statistics_level = TYPICAL",
    ]);
});

test("SQL Server: a change is only reported as rolled back if its transaction was still open, and a batch that could end it isn't sent", async () => {
    let transaction: "none" | "open" = "none";
    let triggers: Record<string, Cell>[] = [];
    const { sent, session } = sessionOf("SQL Server 2022", (text) => (text.includes("sys.triggers") ? triggers : []), "none");
    const own: EngineSession = {
        ...session,
        transaction: () => transaction,
        // The rollback doesn't reset the state, so the Audited call starts in an open transaction
        // and sets a savepoint instead of beginning one.
        async run(statement, sink) {
            // The second table has a trigger that commits.
            transaction = statement.text === "begin transaction" ? "open" : statement.text.includes("Audited") ? "none" : transaction;
            return session.run(statement, sink);
        },
    };
    const takenBack = async (text: string): Promise<unknown[]> =>
        (await recordRun({ ...own, run: (statement, sink) => runWithPlan("mssql", own, { ...statement, takenBack: true }, sink) }, text))
            .told;
    expect(await takenBack("delete from dbo.Plain")).toMatchObject([
        { severity: "info", text: expect.stringContaining("have been rolled back") },
    ]);
    expect(await errorsIn("mssql", sent[0]!)).toEqual([]);
    expect(sent.slice(1)).toEqual(["begin transaction", "delete from dbo.Plain", "if @@trancount > 0 rollback transaction"]);
    expect(await takenBack("delete from dbo.Audited")).toMatchObject([
        { severity: "error", text: expect.stringContaining("may have stayed") },
    ]);
    sent.length = 0;
    for (const text of ["delete from dbo.Plain commit", "insert into dbo.Plain exec dbo.Fill", "truncate table dbo.Plain"]) {
        expect(await takenBack(text)).toMatchObject([{ severity: "error" }]);
    }
    // canBeTakenBack refuses these texts before the trigger lookup, so not even that is sent.
    expect(sent).toEqual([]);
    triggers = [{ name: "Audit" }];
    expect(await takenBack("delete from dbo.Plain")).toMatchObject([
        { severity: "error", text: expect.stringContaining("The trigger Audit") },
    ]);
    // This is the trigger lookup. No transaction was begun after it.
    expect(sent).toHaveLength(1);
});
