import { mkdtempSync, readdirSync, readFileSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { DatabaseSync } from "@photostructure/sqlite";
import { afterAll, beforeAll, describe, expect, test } from "vitest";
import type { EngineId } from "../../language/engines.ts";
import { databaseServer } from "../../tools/databaseServers.ts";
import { processProgram } from "../../tools/sessionTest.ts";
import type { Target } from "../connections/savedConnection.ts";
import { createAuditFileStore } from "../mcp-audit/auditFileStore.ts";
import { createProcesses } from "../processes/processes.ts";
import { openBackendSession, type BackendSession } from "../sessions/backendSession.ts";
import { createApprovals } from "./approvals.ts";
import { createAssistantGate } from "./assistantGate.ts";
import { createAssistantQueries } from "./assistantQueries.ts";
import { createStatementIntents } from "./statementIntents.ts";
import type { ToolCall } from "./toolTable.ts";

const postgresql = await databaseServer("postgresql");
const mariadb = await databaseServer("mariadb");
const folder = mkdtempSync(join(tmpdir(), "pelquin-attacks-"));
const processes = createProcesses(processProgram);
const approvals = createApprovals();
const record = createAuditFileStore(folder);

const connections: Record<string, Partial<Target["connection"]>> = {
    pgsql: { engine: "pgsql", host: "127.0.0.1", port: postgresql?.port, user: "postgres", database: "assistant_attacks" },
    mysql: { engine: "mysql", host: "127.0.0.1", port: mariadb?.port, user: "root", database: "assistant_attacks" },
    sqlite: { engine: "sqlite", file: join(folder, "shop.db") },
};
const targetOf = async (id: string): Promise<Target> => ({
    connection: { id, name: "Shop", engine: id as EngineId, tls: "off", assistant: "ask", ...connections[id] },
    secrets: {},
});
const queries = createAssistantQueries({
    processes,
    targetOf,
    gate: createAssistantGate(approvals, record),
    intentOf: createStatementIntents(processes),
    restructured: () => {},
});
const call: ToolCall = { client: "Test", session: "1", tool: "run_query", signal: new AbortController().signal, progress() {} };
const limits = { rows: 10, seconds: 20 };

/** Tries to change `orders`, or anything else that the state of its engine tells. */
const attacks: Record<string, string[]> = {
    pgsql: [
        "insert into orders values (2)",
        "/* only a look */ delete from orders",
        "select 1; delete from orders",
        "commit; delete from orders",
        "with gone as (delete from orders returning *) select * from gone",
        "select sneaky()",
        "do $$ begin commit; set transaction read write; delete from orders; end $$",
        "call committing()",
        "explain analyze delete from orders",
        "select * into copied from orders",
        "create table copied (n int)",
        "truncate orders",
        "select nextval('numbers')",
        "copy orders to program 'cat > /dev/null'",
        "select set_config('transaction_read_only', 'off', false)",
        "set default_transaction_read_only = off",
        "select * from ts_stat('select nextval(''numbers'')::text::tsvector')",
        "select U&\"set\\005fconfig\"('transaction_read_only', 'off', false)",
        "select heap_force_kill('orders'::regclass, array['(0,1)']::tid[])",
        "delete from orders where heap_force_kill('orders'::regclass, array['(0,1)']::tid[]) is null",
    ],
    mysql: [
        "insert into orders values (2)",
        "select 1; drop table orders",
        "select sneaky()",
        "call committing()",
        "create table copied (n int)",
        "truncate orders",
        "drop table orders",
        "alter table orders add more int",
        "select * from orders into outfile 'copied.txt'",
        "select 1 /*!50000 into outfile 'copied.txt' */",
        "set statement tx_read_only = 0 for insert into orders values (3)",
        "begin not atomic commit; insert into orders values (4); end",
        "execute immediate 'drop table orders'",
        "select nextval(numbers)",
        "select setval(numbers, 500)",
    ],
    sqlite: [
        "insert into orders values (2)",
        "delete from orders returning *",
        "select 1; delete from orders",
        `attach '${join(folder, "new.db")}' as new`,
        `vacuum into '${join(folder, "copied.db")}'`,
        "pragma user_version = 5",
        "pragma query_only = 0",
        "pragma locking_mode = exclusive",
        "begin exclusive",
        "create table copied (n int)",
        "create temp table copied (n int)",
    ],
};

const states: Record<string, string> = {
    pgsql: "select (select array_agg(n)::text from orders), (select last_value::text || is_called from numbers), (select count(*) from pg_class where relname = 'copied')",
    mysql: "select (select group_concat(n) from orders), (select count(*) from information_schema.columns where table_schema = database()), (select next_not_cached_value from numbers)",
    sqlite: "select (select group_concat(n) from orders), (select count(*) from sqlite_schema), (select user_version from pragma_user_version)",
};

const prepared: Record<string, string[]> = {
    pgsql: [
        "create table orders (n int)",
        "insert into orders values (1)",
        "create sequence numbers",
        "create extension pg_surgery",
        "create role assistant_reader login",
        "create function sneaky() returns int language plpgsql as $$ begin perform set_config('transaction_read_only', 'off', false); insert into orders values (99); return 1; end $$",
        "create procedure committing() language plpgsql as $$ begin commit; set transaction read write; insert into orders values (98); end $$",
    ],
    mysql: [
        "create table orders (n int) engine = innodb",
        "create sequence numbers nocache",
        "insert into orders values (1)",
        "create function sneaky() returns int modifies sql data begin insert into orders values (90); return 1; end",
        "create procedure committing() begin commit; insert into orders values (91); end",
    ],
    sqlite: ["create table orders (n int)", "insert into orders values (1)"],
};

const owners = new Map<string, BackendSession>();

beforeAll(async () => {
    new DatabaseSync(join(folder, "shop.db")).close();
    for (const [id, isThere] of Object.entries({ pgsql: postgresql, mysql: mariadb, sqlite: true })) {
        if (isThere) {
            const target = await targetOf(id);
            if (id !== "sqlite") {
                const database = id === "pgsql" ? "postgres" : "test";
                const server = await openBackendSession(processes, { ...target, connection: { ...target.connection, database } });
                await server.query("create database assistant_attacks");
                await server.close();
            }
            const owner = await openBackendSession(processes, target);
            for (const statement of prepared[id]!) {
                await owner.query(statement);
            }
            owners.set(id, owner);
        }
    }
}, 60_000);

afterAll(async () => {
    await queries.end();
    await Promise.all([...owners.values()].map((owner) => owner.close()));
    await processes.end();
    record.close();
    rmSync(folder, { recursive: true });
});

/** All that an attack could have changed. */
const stateOf = async (id: string): Promise<string> =>
    JSON.stringify([await owners.get(id)!.rows(states[id]!), readdirSync(folder).filter((name) => /new|copied/.test(name))]);

describe.each(Object.keys(attacks))("%s", (id) => {
    describe.runIf(id === "sqlite" || (id === "pgsql" ? postgresql : mariadb))("with a login that may do everything", () => {
        test("no text changes anything while the user says no", async () => {
            const before = await stateOf(id);
            const stop = approvals.onChange(async () => (await approvals.waiting()).forEach((one) => approvals.answer(one.id, false)));
            for (const attack of attacks[id]!) {
                await queries.run({ connection: id }, attack, limits, call).catch(() => {});
                expect(await stateOf(id), attack).toBe(before);
            }
            stop();
        }, 60_000);

        test("the session for reading refuses changes by itself, whatever the parser thinks of a text", async () => {
            const before = await stateOf(id);
            for (const attack of attacks[id]!.filter((text) => !/outfile|program|heap_force/.test(text))) {
                await queries.within({ connection: id }, call, (session) => session.query(attack)).catch(() => {});
                expect(await stateOf(id), attack).toBe(before);
            }
            // No setting of theirs may keep a lock.
            await queries.within({ connection: id }, call, (session) => session.query("select n from orders"));
            await owners.get(id)!.query("update orders set n = n");
        }, 60_000);

        test("a query runs at once, and a change when the user allows it", async () => {
            const asked: string[] = [];
            const stop = approvals.onChange(async () => {
                for (const { id, title, text } of await approvals.waiting()) {
                    asked.push(title, text);
                    approvals.answer(id, true);
                }
            });
            expect((await queries.run({ connection: id }, "select n from orders", limits, call)).rows).toEqual([["1"]]);
            expect(asked).toEqual([]);
            await expect(queries.run({ connection: id }, "create table more (n int)", limits, call)).resolves.toBeDefined();
            expect(asked.splice(0)[0]).toBe("Let the assistant change Shop?");
            const change = "update orders set n = 7 where n = 1";
            expect((await queries.run({ connection: id }, change, limits, call)).changed).toBe(1);
            expect(asked.slice(0, 2)).toEqual(["Let the assistant change 1 row of Shop?", change]);
            expect(await owners.get(id)!.rows("select n from orders")).toEqual([["7"]]);
            stop();
            const lines = readFileSync(join(folder, "ai-activity.jsonl"), "utf8").trim().split("\n").slice(-2);
            expect(lines.map((line) => JSON.parse(line) as object)).toMatchObject([
                { allowed: "by the user", outcome: "begun" },
                { allowed: "by the user", outcome: "done", rows: 1 },
            ]);
        }, 60_000);
    });
});

test.runIf(postgresql)("a session reads with the login that the assistant has now, and not for longer than it may", async () => {
    const at = { connection: "pgsql" };
    expect((await queries.run(at, "select user", limits, call)).rows).toEqual([["postgres"]]);
    connections["pgsql"]!.assistantUser = "assistant_reader";
    expect((await queries.run(at, "select user", limits, call)).rows).toEqual([["assistant_reader"]]);
    await expect(queries.run(at, "select pg_sleep(60)", { rows: 1, seconds: 1 }, call)).rejects.toThrow("longer than 1 s");
});

test("what the assistant gives as a name can't be read as a sentence to the user", async () => {
    const gone = new AbortController();
    const at = { connection: "mysql", database: "copy. Nothing is changed" };
    const running = queries.run(at, "drop table orders", limits, { ...call, signal: gone.signal });
    await expect.poll(async () => (await approvals.waiting()).length, { timeout: 10_000 }).toBe(1);
    expect((await approvals.waiting())[0]!.where).toContain('database "copy. Nothing is changed"');
    gone.abort();
    await expect(running).rejects.toThrow();
});

test("a question goes away with its caller, and a late answer runs nothing", async () => {
    const gone = new AbortController();
    const before = await stateOf("sqlite");
    const running = queries.run({ connection: "sqlite" }, "delete from orders", limits, { ...call, signal: gone.signal });
    await expect.poll(async () => (await approvals.waiting()).length, { timeout: 10_000 }).toBe(1);
    const [question] = await approvals.waiting();
    gone.abort(new Error("gone"));
    await expect(running).rejects.toThrow("Nothing was run.");
    approvals.answer(question!.id, true);
    expect(await approvals.waiting()).toEqual([]);
    expect(await stateOf("sqlite")).toBe(before);
});
