import { appendFileSync, mkdtempSync, readdirSync, readFileSync, rmSync, statSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, expect, test } from "vitest";
import { ownersOnly } from "../../tools/systems.ts";
import type { EngineId } from "../../language/engines.ts";
import type { Activity } from "./activity.ts";
import { AI_ACTIVITY_FILE, AI_CHANGES_FILE, createAuditFileStore, DEFAULT_LIMITS } from "./auditFileStore.ts";
import { findCalls } from "./findCalls.ts";
import { withoutValues } from "./withoutValues.ts";

const folder = mkdtempSync(join(tmpdir(), "pelquin-"));
afterEach(() => rmSync(folder, { recursive: true, force: true }));

let lastAt = Date.now();
const call = (id: string, more: Partial<Activity> = {}): Activity => ({
    id,
    at: ++lastAt,
    client: "Chat",
    session: "1",
    tool: "run_query",
    place: { id: "a", name: "Shop" },
    engine: "pgsql",
    allowed: "reads only",
    outcome: "done",
    ...more,
});
const all = { only: "all", words: "", count: 1000 } as const;

test.each<[EngineId, string, string]>([
    [
        "pgsql",
        "select name from customers where id = 17 and city = 'Ulm' limit 1.5",
        "select name from customers where id = … and city = … limit …",
    ],
    ["pgsql", "select $x$S3cr3t$x$, E'S3cr3t'", "select …, …"],
    ["mysql", 'select "S3cr3t" -- note', "select …"],
    [
        "oracle",
        "/* x */ alter user anna identified by S3cr3t replace S3cr3t; select 1 from dual",
        "alter user anna identified …; select … from dual",
    ],
    [
        "oracle",
        "create database link l connect to u identified by \"S3cr3t\" using 'x'",
        "create database link l connect to u identified …",
    ],
    ["oracle", "connect scott/S3cr3t", "connect …"],
    ["mysql", "select a#it's old\nfrom t where name = 'S3cr3t'", "select a\nfrom t where name = …"],
    ["mssql", "create login x with password = 0x53 hashed; exec f @a = N'S3cr3t'", "create login x with password …; exec f @a = …"],
])("of a statement for %s the values don't stay: %s", (engine, text, kept) => {
    expect(withoutValues(text, engine)).toBe(kept);
});

test("values are recorded if the user wants it, passwords never", () => {
    const record = createAuditFileStore(folder);
    record.keepValues(true);
    const secrets = [
        "create role x password 'S3cr3t'",
        "set password for pat = 'S3cr3t'",
        "select dblink_connect('host=a password=S3cr3t')",
        "select dblink_connect('postgres://anna:S3cr3t@north/shop')",
        `create table t (n int) comment='user "u", password "S3cr3t"'`,
    ];
    record.add(call("a", { text: ["select 'Ulm'", ...secrets].join(";") }));
    record.close();
    const line = readFileSync(join(folder, AI_ACTIVITY_FILE), "utf8");
    expect(line).toContain("'Ulm'");
    expect(line).not.toContain("S3cr3t");
});

test("a change without a last line is found as such, even after a cut-off line and across several files", async () => {
    const limits = { ...DEFAULT_LIMITS, fileBytes: 12_000, files: 3 };
    const first = createAuditFileStore(folder, limits);
    first.add(call("lost", { allowed: "by the user", outcome: "begun", text: "delete from orders" }));
    first.close();
    appendFileSync(join(folder, AI_CHANGES_FILE), '{"id":"torn');
    const record = createAuditFileStore(folder, limits);
    for (let at = 0; at < 150; at++) {
        record.add(call(`read ${at}`, { text: `select ä from t${at}` }));
    }
    record.add(call("changed", { allowed: "by the user", outcome: "begun" }));
    record.add(call("changed", { allowed: "by the user", outcome: "done", rows: 3 }));
    record.add(call("running", { allowed: "by the user", outcome: "begun" }));
    record.add(call("refused", { allowed: "refused", outcome: "failed" }));
    // Other calls never push out what the user has allowed.
    expect(readdirSync(folder).filter((name) => name.startsWith(AI_ACTIVITY_FILE))).toHaveLength(3);
    expect(statSync(join(folder, AI_ACTIVITY_FILE)).mode % 0o1000).toBe(ownersOnly);

    const found = await findCalls(record, all);
    expect(found.calls.map(({ id }) => id)).toEqual([
        "refused",
        "running",
        "changed",
        ...Array.from({ length: 150 }, (_, at) => `read ${149 - at}`),
        "lost",
    ]);
    expect(found.today).toEqual({
        reads: 150,
        refused: 1,
        changes: [
            expect.objectContaining({ outcome: "begun", isRunning: true }),
            expect.objectContaining({ outcome: "done", rows: 3 }),
            expect.objectContaining({ outcome: "begun", isRunning: undefined }),
        ],
    });
    expect(await findCalls(record, { ...all, only: "changes", count: 2 })).toMatchObject({
        calls: [{ id: "running" }, { id: "changed" }],
        hasMore: true,
    });
    expect((await findCalls(record, { ...all, words: "SHOP t77" })).calls).toMatchObject([{ id: "read 77", text: "select ä from t77" }]);
    record.close();
});
