/*
 * Runs the comparison handlers from end to end against real databases. A test makes a target and a
 * source, compares them, and mostly passes keys of the result on to plan, script and run, or
 * replaces the source with a saved structure. The databases, the processes and a temporary folder
 * are set up once and released after the last test. The tests share one set of handlers and one
 * tab, so each comparison replaces the one before it.
 */
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, expect, test } from "vitest";
import { processProgram } from "../../tools/sessionTest.ts";
import { openTestDatabases } from "../../tools/testDatabases.ts";
import { createProcesses } from "../processes/processes.ts";
import { openBackendSession } from "../sessions/backendSession.ts";
import { normalizeCompareOptions, type SchemaCompareOptions } from "./compareOptions.ts";
import type { ComparedSchemas } from "./compareTypes.ts";
import { createSchemaComparisons } from "./schemaComparisons.ts";

/**
 * Awaited at the top level because `test.runIf` reads the list of engines while the tests are
 * being registered.
 */
const databases = await openTestDatabases();
const { make, run, targetOf, within } = databases;
/**
 * A new folder for each run, so the list of saved structures starts empty. The test of `snapshots`
 * relies on that.
 */
const userData = mkdtempSync(join(tmpdir(), "pelquin-"));
const processes = createProcesses(processProgram);
const { handlers, end } = createSchemaComparisons({
    processes,
    open: async (id, _, signal) => openBackendSession(processes, await targetOf(id), signal),
    targetOf,
    metaInfo: { restructured() {} },
    userData,
    home: join(userData, "structures"),
});
// The folder goes last, because the files of the comparisons lie inside it and `end` still has to
// delete them.
afterAll(async () => {
    await end();
    await processes.end();
    databases.end();
    rmSync(userData, { recursive: true });
});

/**
 * The controller isn't kept, so this signal never aborts. Progress messages are dropped.
 */
const call = { signal: new AbortController().signal, send: async () => {} };
/**
 * The target comes first, so "extra" means that only the target has the object, and "missing" that
 * only the source has it.
 */
const compare = async (target: string, source: string, options: Partial<SchemaCompareOptions> = {}): Promise<ComparedSchemas> =>
    handlers.compare.lasting(call, "tab", { connection: target }, { connection: source }, normalizeCompareOptions(options));
/**
 * Gives entries such as "different table t" and leaves out equal objects. Sorting makes the result
 * independent of the order in which objects are read.
 */
const differing = ({ objects }: ComparedSchemas): string[] =>
    objects.flatMap(({ kind, name, state }) => (state === "equal" ? [] : `${state} ${kind} ${name}`)).toSorted();
const keysOf = ({ objects }: ComparedSchemas, ...names: string[]): string[] =>
    objects.filter(({ name }) => names.includes(name)).map(({ key }) => key);

// The row with null in t.a conflicts with the source's "not null", so the script for t has to
// fail. Table u is taken as well, to show that its column b isn't added on its own.
test("a script runs as it was shown, completely or not at all, and only if the database hasn't changed since the comparison", async () => {
    const target = await make("sqlite", "kept", [
        "create table t (a integer)",
        "insert into t values (null)",
        "create table u (a integer)",
    ]);
    const source = await make("sqlite", "wanted", ["create table t (a integer not null)", "create table u (a integer, b text)"]);
    const found = await compare(target, source);
    const first = await handlers.plan.lasting(call, "tab", keysOf(found, "t", "u"));
    expect(first.told.flatMap(({ fails }) => fails ?? [])).toEqual(["1 row has no value for a. Enter the values first, or allow NULL."]);
    // Otherwise SQLite's own shell would drop the old table, although its rows can't be copied.
    expect(await handlers.script("tab", first.number)).toMatch(/^\.bail on\n/);
    expect(await handlers.run.lasting(call, "tab", first.number)).toMatchObject({ is: "refused", done: 0 });
    // Both tables still differ, so nothing of the refused script has stayed. This comparison also
    // replaces the first one and drops its plan.
    expect(differing(await compare(target, source))).toEqual(["different table t", "different table u"]);

    const second = await handlers.plan.lasting(call, "tab", keysOf(found, "u"));
    // Comparisons and plans share one counter: the comparisons got 1 and 3, the plans 2 and 4.
    // Number 2 is therefore refused while plan 4 is the current one.
    await expect(handlers.run.lasting(call, "tab", first.number)).rejects.toThrow("Look at it again");
    // The column is added after the plan was made, so the check before the first step finds u
    // changed and nothing runs.
    await run(target, ["alter table u add column c text"]);
    expect(await handlers.run.lasting(call, "tab", second.number)).toEqual({ is: "changed", names: ["u"] });
});

test("a script doesn't undo changes that others have made to objects in its way", async () => {
    const target = await make("sqlite", "in_the_way", ["create table t (a integer, b text)", "create view v as select a from t"]);
    const source = await make("sqlite", "not_in_the_way", ["create table t (a text, b text)", "create view v as select a from t"]);
    // Only t is taken, but v reads from t. A change to v therefore has to stop the script too.
    const { number } = await handlers.plan.lasting(call, "tab", keysOf(await compare(target, source), "t"));
    await run(target, ["drop view v", "create view v as select a, b from t"]);
    expect(await handlers.run.lasting(call, "tab", number)).toEqual({ is: "changed", names: ["v"] });
    const again = await handlers.plan.lasting(call, "tab", keysOf(await compare(target, source), "t"));
    // The trigger didn't exist at the time of the comparison. A new object on t is reported under
    // its own name, just like a changed one.
    await run(target, ["create trigger tr after insert on t begin select 1; end"]);
    expect(await handlers.run.lasting(call, "tab", again.number)).toEqual({ is: "changed", names: ["tr"] });
});

test("a database can be compared with its own saved structure", async () => {
    const id = await make("sqlite", "saved", ["create table t (a integer)"]);
    const snapshot = await handlers.saveSnapshot.lasting(call, { connection: id }, "before");
    await run(id, ["alter table t add column b text", "create table more (a integer)"]);
    expect(await handlers.snapshots()).toEqual([snapshot]);
    // The saved structure is the source, so what the database has gained since then counts as
    // "extra".
    const found = await handlers.compare.lasting(call, "tab", { connection: id }, { snapshot: snapshot.id }, normalizeCompareOptions());
    expect(differing(found)).toEqual(["different table t", "extra table more"]);
    await handlers.removeSnapshot(snapshot.id);
    // The id is looked up in the saved list before it becomes part of a path, so an unlisted one
    // fails without deleting a file.
    await expect(handlers.removeSnapshot("../../connections")).rejects.toThrow("has been removed");
});

test.runIf(databases.engines.includes("pgsql"))("names alone can be compared, and so can system schemas", async () => {
    const target = await make("pgsql", "with_less", ["create table t (a integer)", "create view v as select 1 as n"]);
    const source = await make("pgsql", "with_more", ["create table t (a text)", "create view w as select 1 as n"]);
    expect(differing(await compare(target, source))).toEqual(["different table t", "extra view v", "missing view w"]);
    // Without details, only the presence of an object counts. Table t is therefore equal here,
    // although its column is an integer on one side and text on the other.
    const { objects } = await compare(target, source, { detailed: false, includeSystemSchemas: true });
    expect(differing({ objects } as ComparedSchemas)).toEqual(["extra view v", "missing view w"]);
    const shipped = objects.filter(({ isSystem }) => isSystem);
    expect(shipped.length).toBeGreaterThan(1000);
    expect(new Set(shipped.map(({ state }) => state))).toEqual(new Set(["equal"]));
    const all = await compare(target, source, { includeSystemSchemas: true });
    expect(differing(all)).toEqual(["different table t", "extra view v", "missing view w"]);
});

test.runIf(databases.engines.includes("pgsql"))("read-only connections are compared as exactly as others", async () => {
    // For a varchar column, PostgreSQL stores `in` as a comparison with an array and adds casts.
    // Reading that text again places the casts differently, so one condition ends up with two
    // spellings.
    const view = "create view v as select a from t where a in ('x', 'y')";
    const target = await make("pgsql", "written", ["create table t (a varchar(9))", view]);
    // The server writes its own texts differently when it reads them again.
    const [[text] = []] = await within(target, (ask) => ask({ text: "select 'create view v as ' || pg_get_viewdef('v')" }));
    const source = await make("pgsql", "written_again", ["create table t (a varchar(9))", String(text)]);
    // Adds a second, read-only entry for each database, so both sides of the comparison below are
    // read-only.
    for (const id of [target, source]) {
        databases.connections.set(`${id} to read`, { ...databases.connections.get(id)!, readOnly: true });
    }
    expect(differing(await compare(`${target} to read`, `${source} to read`))).toEqual([]);
});
