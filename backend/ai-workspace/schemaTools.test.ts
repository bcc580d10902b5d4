import { mkdtempSync, readdirSync, readFileSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { DatabaseSync } from "@photostructure/sqlite";
import { afterAll, describe, expect, test } from "vitest";
import { databaseServer } from "../../tools/databaseServers.ts";
import { processProgram } from "../../tools/sessionTest.ts";
import type { SavedConnection, Target } from "../connections/savedConnection.ts";
import { createAuditFileStore } from "../mcp-audit/auditFileStore.ts";
import { createApprovals } from "../mcp-server/approvals.ts";
import { createAssistantGate } from "../mcp-server/assistantGate.ts";
import { createAssistantQueries } from "../mcp-server/assistantQueries.ts";
import { createStatementIntents } from "../mcp-server/statementIntents.ts";
import { createToolTable, type ToolAnswer } from "../mcp-server/toolTable.ts";
import { createMetaInfoStore } from "../metaInfo/metaInfoStore.ts";
import { createProcesses } from "../processes/processes.ts";
import { openBackendSession } from "../sessions/backendSession.ts";
import { createAiWorkspace } from "./aiWorkspace.ts";
import { registerSchemaTools } from "./schemaTools.ts";

const postgresql = await databaseServer("postgresql");
const mariadb = await databaseServer("mariadb");
const folder = mkdtempSync(join(tmpdir(), "pelquin-schemas-"));
const file = join(folder, "shop.db");
const processes = createProcesses(processProgram);

const saved: SavedConnection[] = [
    { id: "sqlite", engine: "sqlite", name: "Shop", file, assistant: "read" },
    { id: "closed", engine: "sqlite", name: "Private", file },
    {
        id: "pgsql",
        engine: "pgsql",
        name: "Webshop",
        host: "127.0.0.1",
        port: postgresql?.port,
        user: "postgres",
        tls: "off",
        assistant: "read",
    },
    { id: "mysql", engine: "mysql", name: "Reports", host: "127.0.0.1", port: mariadb?.port, user: "root", tls: "off", assistant: "read" },
];
const targetOf = async (id: string): Promise<Target> => ({ connection: saved.find((one) => one.id === id)!, secrets: {} });
const open = async (id: string, database?: string): ReturnType<typeof openBackendSession> => {
    const { connection } = await targetOf(id);
    return openBackendSession(processes, { connection: { ...connection, database: database ?? connection.database }, secrets: {} });
};
let edited = (): void => {};
const connections = {
    state: async () => ({ connections: saved, questions: [] }),
    onChange(listener: () => void) {
        edited = listener;
        return () => {};
    },
};
const metaInfo = createMetaInfoStore(join(folder, "metaInfo"), processes, targetOf);
const record = createAuditFileStore(folder);
const gate = createAssistantGate(createApprovals(), record);
const queries = createAssistantQueries({ processes, targetOf, gate, intents: createStatementIntents(processes), restructured: () => {} });
const gone = new AbortController();
const workspace = createAiWorkspace({ userData: folder, connections, metaInfo, open, gone: gone.signal });
const tools = createToolTable();
registerSchemaTools(tools, { connections, gate, workspace, queries });

const call = (tool: string, given: Record<string, unknown>): Promise<ToolAnswer> =>
    tools
        .all()
        .find(({ name }) => name === tool)!
        .run({ skip: 0, rows: 2, ...given }, { client: "Test", session: "1", tool, signal: AbortSignal.timeout(20_000), progress() {} });

const shop = new DatabaseSync(file);
shop.exec(`create table customers (id integer primary key, name text not null);
    create table orders (id integer primary key, customer integer not null references customers (id), "Paid on" text default 'never');
    create table salaries (id integer primary key);
    insert into customers values (1, 'Anna'), (2, 'Ben'), (3, 'Cleo')`);

afterAll(async () => {
    gone.abort();
    await queries.end();
    await processes.end();
    record.close();
    shop.close();
    rmSync(folder, { recursive: true });
});

test("tables are listed, described and read", async () => {
    expect((await call("list_tables", { connection: "sqlite" })).text).toBe("customers\norders\nsalaries");
    expect((await call("list_tables", { connection: "sqlite", skip: 2 })).data).toMatchObject({ tables: [{ name: "salaries" }], more: 0 });
    const { text, data } = await call("describe_table", { connection: "sqlite", table: "Orders" });
    expect(text).toContain("- customer: INTEGER, not null, refers to customers (id)");
    expect(text).toContain(`- "Paid on": TEXT, default 'never'`);
    expect(data).toMatchObject({ columns: [{ name: "id", isPrimaryKey: true }, { name: "customer" }, { name: "Paid on" }] });
    const first = await call("read_table", { connection: "sqlite", table: "customers" });
    expect(first.data).toMatchObject({
        rows: [
            ["1", "Anna"],
            ["2", "Ben"],
        ],
        isCutOff: true,
    });
    expect((await call("read_table", { connection: "sqlite", table: "customers", skip: 2 })).data).toMatchObject({
        rows: [["3", "Cleo"]],
        isCutOff: false,
    });
});

test("nothing is revealed about a connection that isn't open, or about tables that weren't chosen", async () => {
    await expect(call("list_tables", { connection: "closed" })).rejects.toThrow("hasn't opened Private");
    await expect(call("list_tables", { connection: "other" })).rejects.toThrow("list_connections");
    await workspace.choose("sqlite", undefined, [{ schema: "", name: "orders" }]);
    expect((await call("list_tables", { connection: "sqlite" })).data).toMatchObject({ tables: [{ name: "orders" }], more: 0 });
    // A file has only one database, whatever name is used for it.
    expect((await call("list_tables", { connection: "sqlite", database: "main" })).data).toMatchObject({ tables: [{ name: "orders" }] });
    await expect(call("describe_table", { connection: "sqlite", table: "salaries" })).rejects.toThrow("list_tables");
    await expect(call("read_table", { connection: "sqlite", table: "salaries" })).rejects.toThrow("list_tables");
});

test("the chosen tables are written to files, which follow the database and are deleted with the choice", async () => {
    await workspace.choose("sqlite", undefined, [
        { schema: "", name: "orders" },
        { schema: "", name: "customers" },
    ]);
    const seen = async (): Promise<string[]> => {
        const [schema] = await workspace.state();
        return schema?.writtenAt ? readdirSync(join(schema.folder, "tables")).toSorted() : [];
    };
    await expect.poll(seen, { timeout: 10_000 }).toEqual(["customers.md", "orders.md"]);
    const home = (await workspace.state())[0]!.folder;
    expect(readFileSync(join(home, "overview.md"), "utf8")).toContain("- customers (tables/customers.md): about 3 rows");
    shop.exec("alter table orders add column note text; drop table customers");
    metaInfo.restructured("sqlite", undefined);
    await expect.poll(seen, { timeout: 10_000 }).toEqual(["orders.md"]);
    expect(readFileSync(join(home, "tables/orders.md"), "utf8")).toContain("- note: TEXT");
    saved[0]!.name = "Old shop";
    edited();
    await expect.poll(() => readFileSync(join(home, "overview.md"), "utf8")).toMatch(/^# Old shop \(SQLite\)\n/);
    await workspace.choose("sqlite", undefined, null);
    expect(readdirSync(join(home, ".."))).toEqual([]);
});

describe.each([
    { id: "pgsql", server: postgresql, schema: "public", analyse: "analyze big" },
    { id: "mysql", server: mariadb, schema: "", analyse: "analyze table big" },
])("$id", ({ id, server, schema, analyse }) => {
    test.runIf(server)(
        "returns comments, keys and numbers of rows",
        async () => {
            const admin = await open(id);
            await admin.query("drop database if exists seen_schema");
            await admin.query("create database seen_schema");
            await admin.close();
            const owner = await open(id, "seen_schema");
            await owner.query("create table big (a int not null, b int not null, primary key (a, b))");
            await owner.query("insert into big values (1, 1), (1, 2)");
            const comment = `'All pairs of http://joe:S3cr3t@north, password "S3cr3t"'`;
            await owner.query(id === "pgsql" ? `comment on table big is ${comment}` : `alter table big comment ${comment}`);
            await owner.query(analyse);
            await owner.close();
            await workspace.choose(id, "seen_schema", [{ schema, name: "big" }]);
            await expect.poll(async () => (await workspace.state())[0]?.writtenAt, { timeout: 20_000 }).toBeGreaterThan(0);
            const [{ folder: home } = { folder: "" }] = await workspace.state();
            const [name] = readdirSync(join(home, "tables"));
            expect(readFileSync(join(home, "tables", name!), "utf8")).toMatch(
                /Table, about 2 rows\. All pairs of http:\/\/joe:…@north, password …\n[^]*Primary key: a, b/,
            );
            await workspace.choose(id, "seen_schema", null);
            if (id === "pgsql") {
                // This is the connection's default database, although its settings don't name it.
                const begin = await open(id);
                await begin.query("create table if not exists first (n int); create table if not exists second (n int)");
                await begin.close();
                await workspace.choose(id, undefined, [{ schema, name: "first" }]);
                metaInfo.restructured(id, "postgres");
                expect((await call("list_tables", { connection: id, database: "postgres" })).data).toMatchObject({
                    tables: [{ name: "first" }],
                });
                await workspace.choose(id, undefined, null);
            }
        },
        60_000,
    );
});
