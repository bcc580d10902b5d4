/*
 * Runs the debugger's request handlers against a prepared Oracle database, whose answers a test
 * can set, and checks what a window would receive. `debug` registers the handlers, starts a run at
 * once and returns functions that wait for the next stop, take a step or cancel. A test alternates
 * between these and a look at the reported progress, and awaits `ended` to see how the run
 * finished. The last test needs no database and checks conditions and the choice of breakpoint
 * lines alone.
 */
import { connect } from "node:net";
import { afterAll, expect, test } from "vitest";
import { bookingText, startDebuggedOracle, type DebuggedOracle } from "../../tools/debuggedOracle.ts";
import { errorsIn } from "../../tools/sqlErrors.ts";
import { readCondition } from "./breakpointCondition.ts";
import { resolveBreakpointLine } from "./breakpointLineResolver.ts";
import { registerOracleDebuggerIpcHandlers } from "./ipcHandlers.ts";
import type { DebugEnd, OracleDebuggerRequests } from "./ipcTypes.ts";
import type { DebugProgress, DebugVariable } from "./ipcTypesRuntime.ts";
import type { Breakpoint, DebugStart } from "./ipcTypesSession.ts";
import { readinessQueries } from "./readiness.ts";
import { routineCall } from "./routineCall.ts";
import { unitQueries } from "./unitQueries.ts";
import type { Handlers } from "../../desktop/requests.ts";

/**
 * Collected by `debug`, so that the databases are also ended after a test that failed halfway.
 */
const databases: DebuggedOracle[] = [];
afterAll(() => databases.forEach((database) => database.end()));

const unit = { owner: "LEDGER", name: "BOOKING" };
const breakpoint = (id: number, line: number, more: Partial<Breakpoint> = {}): Breakpoint => ({ id, unit, line, enabled: true, ...more });

/** Debugs a program, and records what the window would receive. */
function debug(start: Partial<DebugStart> = {}, oracle = startDebuggedOracle()) {
    databases.push(oracle);
    // Assigned during the registration below, which must hand over its handlers before it returns.
    // Otherwise `handlers.debug` would fail.
    let handlers!: Handlers<OracleDebuggerRequests>;
    registerOracleDebuggerIpcHandlers(
        { handle: (_channels: unknown, given: unknown) => void (handlers = given as Handlers<OracleDebuggerRequests>) },
        oracle,
    );
    const cancelled = new AbortController();
    // Only the latest report is kept. `stop` looks at it, and `send` wakes a waiting `stop`
    // through `look`.
    let progress: DebugProgress | undefined;
    let look: (() => void) | undefined;
    const ended = Promise.resolve(
        handlers.debug.lasting(
            {
                signal: cancelled.signal,
                async send(part) {
                    progress = part;
                    look?.();
                },
            },
            "tab",
            {
                connection: "ledger",
                unit,
                routine: "BOOK_MONTH",
                call: "BEGIN\n  ledger.booking.book_month(DATE '2026-12-01');\nEND;",
                breakpoints: [],
                keepsChanges: false,
                callers: [],
                ...start,
            },
        ),
    );
    /** The next stop, or the end of the program. */
    async function stop(): Promise<DebugProgress> {
        // The stop may have arrived before anyone waits for it, so `look` is also called once
        // directly. After `go`, this relies on the latest report no longer being the former stop;
        // otherwise the old stop would be returned again.
        const stopped = new Promise<DebugProgress>((resolve) => {
            look = () => progress?.debugState === "stopped" && resolve(progress);
            look();
        });
        // An early end makes the test fail at once with its reason, instead of waiting until the
        // time limit. The race handles this rejection even if the stop comes first.
        const end = ended.then((how: DebugEnd) => {
            throw new Error(`It has ended: ${JSON.stringify(how)}`);
        });
        return Promise.race([stopped, end]);
    }
    async function go(
        ...given: Parameters<OracleDebuggerRequests["go"]> extends [string, infer Step] ? [Step] : never
    ): Promise<DebugProgress> {
        await handlers.go("tab", ...given);
        return stop();
    }
    return { oracle, handlers, ended, stop, go, cancel: () => cancelled.abort(new Error("This was cancelled.")) };
}

const lineOf = ({ callStack }: DebugProgress): number | undefined => callStack[0]?.lineNumber;
const named = (variables: readonly DebugVariable[], name: string): DebugVariable => variables.find((one) => one.name === name)!;

test("a routine stops, shows its variables, steps, accepts a new value, and leaves the session unchanged", async () => {
    const { oracle, handlers, ended, stop, go } = debug({
        breakpoints: [
            breakpoint(1, 14, { condition: "l_line.amount > 1000 and l_line.taxes(2) = 0" }),
            breakpoint(2, 99),
            breakpoint(3, 5, { enabled: false }),
        ],
    });
    const first = await stop();
    expect(first.callStack).toEqual([
        { frameNumber: 0, programName: "BOOKING.BOOK_MONTH", programOwner: "LEDGER", lineNumber: 15, unit },
        { frameNumber: 1, programName: "Call.MAIN", programOwner: "Block", lineNumber: 5 },
    ]);
    // The program can't stop at the line with the comment, or after the last line.
    expect(first).toMatchObject({ condition: "l_line.amount > 1000 and l_line.taxes(2) = 0", lines: { 1: 15, 2: null, 3: 5 } });
    // The condition holds here because the amount is 1180 and the second tax is 0, as the parts
    // below show.
    expect(first.variables.map(({ name, value, type, scope }) => [name, value, type, scope])).toEqual([
        ["P_MONTH", "2026-12-01 00:00:00", "String", "parameter"],
        ["L_LINE", "", "T_LINE", "local"],
        ["L_TOTAL", "590", "String", "local"],
        ["I", "2", "int", "local"],
        ["BOOKED", "590", "String", "package"],
    ]);
    const parts = await handlers.parts("tab", 1, named(first.variables, "L_LINE").parts!, 0);
    expect(parts.map(({ name, value }) => [name, value])).toEqual([
        ["ACCOUNT", "4402"],
        ["AMOUNT", "1180"],
        ["NOTE", null],
        ["TAXES", "2 items"],
    ]);
    expect(await handlers.parts("tab", 1, named(parts, "TAXES").parts!, 0)).toMatchObject([
        { name: "1", value: "188.4" },
        { name: "2", value: "0" },
    ]);
    // Covers a local variable, a field of a record and a package variable, each by the place that
    // came with its value.
    await handlers.change("tab", 1, 0, named(first.variables, "L_TOTAL").place, "1000.5");
    await handlers.change("tab", 1, 0, named(parts, "NOTE").place, "schön");
    await handlers.change("tab", 1, 0, named(first.variables, "BOOKED").place, "7");
    expect(named(await handlers.variables("tab", 1, 0), "L_TOTAL").value).toBe("1000.5");
    await expect(handlers.change("tab", 1, 0, named(first.variables, "I").place, "2.5")).rejects.toThrow(
        `"2.5" isn't a valid value for this variable.`,
    );

    // This is stop 2, which makes the places of stop 1 invalid.
    expect(lineOf(await go("over"))).toBe(16);
    // The same place may now belong to another variable.
    await expect(handlers.change("tab", 1, 0, named(first.variables, "L_TOTAL").place, "0")).rejects.toThrow("The program has continued.");
    const inside = await go("into");
    expect([lineOf(inside), inside.callStack.length, named(inside.variables, "BOOKED").value]).toEqual([5, 3, "7"]);
    expect(lineOf(await go("out"))).toBe(18);
    await handlers.setBreakpoints("tab", []);
    const last = await go({ to: { unit, line: 19 } });
    expect([lineOf(last), named(last.variables, "L_TOTAL").value]).toEqual([20, "3950.5"]);
    await handlers.go("tab", "on");
    expect(await ended).toEqual({ messages: [{ type: "output", content: "Booked 3950.5" }], changes: "taken back" });
    // The order matters: the debugger is disconnected first, then the open changes are taken back,
    // and the session closes last.
    expect(oracle.said.slice(-3)).toEqual(["begin dbms_debug_jdwp.disconnect; end;", "rollback", "closed"]);
    // The async wrapper turns an error that is thrown directly into a rejection, which `rejects`
    // needs.
    await expect(async () => handlers.variables("tab", 1, 0)).rejects.toThrow("Nothing is being debugged here any more.");
});

test("without a breakpoint the program stops at the start of the routine, and its changes are committed if requested", async () => {
    const { oracle, handlers, ended, stop } = debug({ keepsChanges: true });
    expect(lineOf(await stop())).toBe(9);
    await handlers.go("tab", "on");
    expect(await ended).toMatchObject({ changes: "kept" });
    // The rollback still follows the commit when the session is released. It finds nothing to take
    // back any more.
    expect(oracle.said.filter((text) => /^(?:commit|rollback)$/.test(text))).toEqual(["commit", "rollback"]);
});

test("if the connection ends during the commit, the outcome of the changes is reported as unknown", async () => {
    const oracle = startDebuggedOracle();
    // Wraps `open` to get at the session of this run, whose `query` is replaced by one that closes
    // the connection just before the commit is sent.
    const open: typeof oracle.open = async (...given) => {
        const session = await oracle.open(...given);
        const query: typeof session.query = async (statement, options) => {
            if (statement === "commit") {
                await session.close();
            }
            return session.query(statement, options);
        };
        return { ...session, query };
    };
    const { handlers, ended, stop } = debug({ keepsChanges: true }, { ...oracle, open });
    await stop();
    await handlers.go("tab", "on");
    // A caller that loses the connection can't tell whether the commit took effect, so neither
    // "kept" nor "taken back" would be right.
    expect(await ended).toMatchObject({ changes: "unknown" });
});

test("breakpoints that are set while the program starts also stop it", async () => {
    const { handlers, stop, cancel, ended } = debug({ breakpoints: [breakpoint(1, 20)] });
    await handlers.setBreakpoints("tab", [breakpoint(1, 20), breakpoint(2, 15)]);
    expect(lineOf(await stop())).toBe(15);
    cancel();
    await ended;
});

test("a condition that can't be evaluated stops the program, with the reason", async () => {
    // No variable is called l_lien. If the condition simply counted as false, the program would
    // run past it without a word.
    const { stop, cancel, ended } = debug({ breakpoints: [breakpoint(1, 18, { condition: "l_lien.amount > 5" })] });
    expect((await stop()).problem).toBe('Stopped because "l_lien.amount > 5" can\'t be evaluated. There is no l_lien here.');
    cancel();
    await ended;
});

test("when the window is closed, the call is stopped, its session released and its port closed", async () => {
    const oracle = startDebuggedOracle();
    const port = 4711;
    // Allowing a single port makes the debugger listen on 4711, so that the test can call the same
    // port later.
    oracle.answer(readinessQueries.network, `*|${port}|${port}|GRANTED`);
    const { stop, cancel, ended } = debug({}, oracle);
    await stop();
    cancel();
    expect(await ended).toEqual({ messages: [{ type: "info", content: "Stopped." }], changes: "taken back" });
    expect(oracle.said.slice(-3)).toEqual(["begin dbms_debug_jdwp.disconnect; end;", "rollback", "closed"]);
    const calling = connect(port, "127.0.0.1");
    // Both outcomes resolve, so an open port gives "taken" and a failed expectation rather than an
    // endless wait.
    const refusal = await new Promise((resolve) => {
        calling.on("error", ({ message }) => resolve(message));
        calling.on("connect", () => resolve("taken"));
    });
    expect(refusal).toContain("ECONNREFUSED");
});

test("missing rights are found before the start, with the statements that grant them", async () => {
    const oracle = startDebuggedOracle();
    oracle.answer(readinessQueries.login, "anna|10.20.4.31|ledger-server");
    // Answers without rows mean that nothing is granted, which gives the missing Session and
    // Program below.
    oracle.answer(readinessQueries.rights);
    oracle.answer(readinessQueries.grants);
    // The first two entries are for other addresses, and the last one denies access.
    oracle.answer(readinessQueries.network, "10.20.5.*|4000|4999|GRANTED", "10.21.0.0/16|4000|4999|GRANTED", "10.20.0.0/16|||DENIED");
    oracle.answer(readinessQueries.compiled, "PACKAGE BODY|FALSE");
    const end = await debug({}, oracle).ended;
    const { requirements } = (end as Extract<DebugEnd, { lacks: unknown }>).lacks;
    expect(requirements.map(({ name, state }) => `${name} ${state}`)).toEqual([
        "Session missing",
        "Program missing",
        "Network missing",
        "Compiled missing",
        "Call back untried",
    ]);
    const fixes = requirements.map(({ mend }) => mend);
    // The login is lower case, so its name must be quoted. Oracle would otherwise read it as upper
    // case.
    expect(fixes).toEqual([
        'GRANT DEBUG CONNECT SESSION TO "anna";',
        'GRANT DEBUG ON LEDGER.BOOKING TO "anna";',
        expect.stringContaining("host => '10.20.4.31', lower_port => 4000, upper_port => 4999"),
        "ALTER PACKAGE LEDGER.BOOKING COMPILE DEBUG BODY;",
        undefined,
    ]);
    expect(await errorsIn("oracle", fixes.slice(0, 3).join("\n"))).toEqual([]);
    expect(oracle.said).toEqual(["begin dbms_debug_jdwp.disconnect; end;", "rollback", "closed"]);
});

test("a call from an unknown address is refused until the user accepts that address", async () => {
    const oracle = startDebuggedOracle();
    oracle.callsFrom = "127.0.0.2";
    const refused = await debug({}, oracle).ended;
    expect(refused).toMatchObject({ lacks: { stranger: "127.0.0.2" } });
    const { stop, cancel, ended } = debug({ callers: ["127.0.0.2"] }, oracle);
    expect(lineOf(await stop())).toBe(9);
    cancel();
    await ended;
});

test("texts, routines and calls come from the database", async () => {
    const { handlers, cancel, ended } = debug({}, startDebuggedOracle({ readOnly: true }));
    await expect(ended).rejects.toThrow("Ledger test is read-only.");
    cancel();
    expect(await handlers.units("ledger")).toEqual([unit, { owner: "LEDGER", name: "CLOSING" }]);
    const { text, routines } = await handlers.source("ledger", unit);
    expect(text).toBe(bookingText);
    expect(routines).toEqual([
        { name: "BOOK_MONTH", overload: "", arguments: [{ name: "P_MONTH", mode: "in", type: "DATE", isOptional: false }] },
    ]);
    expect(routineCall(unit, routines[0]!, { P_MONTH: "2026-12-01" })).toBe(
        "BEGIN\n  LEDGER.BOOKING.BOOK_MONTH(\n    P_MONTH => DATE '2026-12-01');\nEND;",
    );
    // The arguments cover different ways to pass a value. A text is quoted and its apostrophe
    // doubled, while 2 * 3 is used as an expression. Parameters that return a value need a
    // variable. P_DAYS is optional and not given, so it is left out and keeps its default.
    const call = routineCall(
        unit,
        {
            name: "total",
            overload: "",
            returns: { type: "BOOLEAN" },
            arguments: [
                { name: "P_NAME", mode: "in", type: "VARCHAR2(32767)", isOptional: false },
                { name: "P_SUM", mode: "in/out", type: "NUMBER", isOptional: false },
                { name: "RESULT", mode: "out", type: "LEDGER.T_LINE", isOptional: false },
                { name: "P_DAYS", mode: "in", type: "NUMBER", isOptional: true },
            ],
        },
        { P_NAME: "O'Neill", P_SUM: "2 * 3" },
    );
    // The lower-case name is quoted, or Oracle would look for TOTAL. `put_line` accepts no
    // BOOLEAN, so CASE turns the result into text.
    expect(call).toBe(`DECLARE
  result_ BOOLEAN;
  P_SUM NUMBER := 2 * 3;
  RESULT LEDGER.T_LINE;
BEGIN
  result_ := LEDGER.BOOKING."total"(
    P_NAME => 'O''Neill',
    P_SUM => P_SUM,
    RESULT => RESULT);
  dbms_output.put_line('Result: ' || CASE WHEN result_ THEN 'TRUE' WHEN NOT result_ THEN 'FALSE' END);
  dbms_output.put_line('P_SUM: ' || P_SUM);
END;`);
    const queries = [...Object.values(unitQueries), ...Object.values(readinessQueries)].map((query) => `${query.text};`);
    expect(await errorsIn("oracle", [...queries, call].join("\n"))).toEqual([]);
});

test("conditions are evaluated as in PL/SQL", async () => {
    // The keys are paths as `decide` joins them, so t(1).x is looked up as t.1.x, and t('k') as
    // t.k.
    const values: Record<string, string | null> = {
        a: "10",
        "inv.total": "0.10",
        "t.1.x": "it's",
        none: null,
        "t.k": "9007199254740993",
        code: "440",
    };
    const decide = (condition: string): Promise<boolean | null> =>
        readCondition(condition)(async (path) => ({
            value: values[path.join(".").toLowerCase()] ?? null,
            isText: path[0] === "code",
        }));
    // A comparison with null gives null, which OR and AND resolve only if the other side decides:
    // null or true is true, null and false is false. The large number is one more than 2 to the
    // power of 53. A JavaScript number can't hold it and would make the two sides equal.
    const cases: [condition: string, truth: boolean | null][] = [
        ["a > 9", true],
        ["inv.total = .1 and not a <> 10.0", true],
        ["t(1).x = 'it''s'", true],
        ["t('k') = 9007199254740992", false],
        ["a < -9.5 or (a >= 10 and none is null)", true],
        ["none = 1", null],
        ["none = 1 or a = 10", true],
        ["none = 1 and a = 11", false],
        ["not none = 1", null],
        ["a is not null", true],
        ["none = ''", null],
        // Two texts aren't compared as numbers, unless one side is a number.
        ["code = '0440' or code < '10'", false],
        ["code = 0440 and a = '10.0'", true],
    ];
    // The condition is part of both sides, so that a failure names it.
    for (const [condition, truth] of cases) {
        expect([condition, await decide(condition)]).toEqual([condition, truth]);
    }
    expect(() => readCondition("a >")).toThrow("The condition needs a variable or a value at its end.");
    expect(() => readCondition("a = 1 b")).toThrow('The condition needs AND, OR or a comparison instead of "b".');
    expect(() => readCondition("a ; drop")).toThrow('A condition can\'t contain "; drop".');
    // The lines needn't be sorted. 3 is found itself, 4 moves on to 5, and 10 has no line after
    // it.
    expect([resolveBreakpointLine(3, [9, 5, 3]), resolveBreakpointLine(4, [9, 5, 3]), resolveBreakpointLine(10, [9])]).toEqual([
        3,
        5,
        undefined,
    ]);
});
