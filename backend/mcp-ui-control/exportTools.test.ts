/*
 * Tests exporting results and writing blueprints through the registered tools, with real sessions,
 * processes and a small SQLite database. The tools reach the export and blueprint handlers through
 * `areas`, as both are given the same object. `answers` sets how the user's question is answered,
 * and `asked` collects the questions. Both tests share this setup, and the second never calls
 * `answers`, so after the first it runs with permission given.
 */
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { DatabaseSync } from "@photostructure/sqlite";
import { afterAll, expect, test } from "vitest";
import { createIpc } from "../../desktop/ipc.ts";
import { processProgram } from "../../tools/sessionTest.ts";
import { startToolTest } from "../../tools/toolTest.ts";
import type { SavedConnection } from "../connections/savedConnection.ts";
import { registerDatabaseBlueprintIpcHandlers } from "../database-blueprint/ipcHandlers.ts";
import { registerBlueprintTools } from "../mcp-blueprint/registerBlueprintTools.ts";
import { createProcesses } from "../processes/processes.ts";
import { registerResultsExportIpcHandlers } from "../results-export/resultsExportIpc.ts";
import { createSessions } from "../sessions/sessions.ts";
import { registerUiExportResultsTool } from "./exportTools.ts";

/**
 * A new name for every run, so runs at the same time don't meet in one folder.
 */
const folder = mkdtempSync(join(tmpdir(), "pelquin-export-tools-"));
const file = join(folder, "shop.db");
const processes = createProcesses(processProgram);
/**
 * Both connections open the same file and differ in `assistant`, so a refusal for "closed" comes
 * from that and not from its data.
 */
const saved: SavedConnection[] = [
    { id: "shop", engine: "sqlite", name: "Shop", file, assistant: "read" },
    { id: "closed", engine: "sqlite", name: "Private", file },
];
const targetOf = async (id: string) => ({ connection: saved.find((one) => one.id === id)!, secrets: {} });
const sessions = createSessions({ processes, home: join(folder, "results"), targetOf });
const areas = createIpc();
// The handlers have to be on `areas` before a tool sends its first request.
registerResultsExportIpcHandlers(areas, processes, sessions.results);
registerDatabaseBlueprintIpcHandlers(areas, processes, targetOf);
const { tools, gate, asked, answers, call } = startToolTest();
const surroundings = { connections: { state: async () => ({ connections: saved, questions: [] }) }, sessions, gate, areas };
registerUiExportResultsTool(tools, surroundings);
registerBlueprintTools(tools, surroundings);

/**
 * The table is written and the file closed before a session opens it.
 */
const shop = new DatabaseSync(file);
shop.exec("create table pears (id integer primary key, name text); insert into pears values (1, 'Williams'), (2, 'Conference')");
shop.close();

// The folder goes last, because sessions and processes can still use the database and the results
// in it.
afterAll(async () => {
    await sessions.end();
    await processes.end();
    rmSync(folder, { recursive: true });
});

test("a result in the window is exported to a file, and results of closed connections stay hidden", async () => {
    // The closed connection gets a complete result as well. Otherwise its absence from the list
    // would prove nothing.
    for (const id of ["shop", "closed"]) {
        await sessions.handlers.connect(id, id);
        await expect.poll(() => sessions.standing().find(({ owner }) => owner === id)?.state.phase, { timeout: 10_000 }).toBe("idle");
        await sessions.handlers.run(id, [{ text: "select id, name from pears order by id" }]);
        await expect
            .poll(() => sessions.standing().find(({ owner }) => owner === id)?.entries, { timeout: 10_000 })
            .toMatchObject([{ kind: "result", state: "complete" }]);
    }
    const { data } = await call("list_shown_results");
    // `toMatchObject` compares the length of arrays, so this one entry also shows that the result
    // of Private is left out.
    expect(data).toMatchObject({ results: [{ connection: { name: "Shop" }, columns: ["id", "name"], rows: 2 }] });
    const [{ id: result }] = data["results"] as [{ id: string }];
    const path = join(folder, "pears.csv");
    // The same export is tried with a refusal first and then with permission.
    answers(false);
    await expect(call("export_results", { result, file: path, form: "csv" })).rejects.toThrow("refused");
    // The path isn't SQL, so it can't be put into a script.
    expect(asked.at(-1)).toMatchObject({ statements: [path], connection: undefined });
    answers(true);
    expect((await call("export_results", { result, file: path, form: "csv" })).text).toContain("2 rows are in");
    expect(readFileSync(path, "utf8")).toContain("1,Williams");
    // The id is taken from the session itself, as no tool reveals it. Even a correct id gets the
    // same error as an unknown one.
    const hidden = sessions.standing().find(({ owner }) => owner === "closed")!.entries[0] as { id: string };
    await expect(call("export_results", { result: hidden.id, file: path, form: "csv" })).rejects.toThrow("list_shown_results");
}, 40_000);

test("a blueprint is written once the user allows it, and read script by script", async () => {
    const path = join(folder, "shop.zip");
    await expect(call("write_blueprint", { connection: "closed", path })).rejects.toThrow("hasn't opened Private");
    // The target is the database itself, which must not be overwritten.
    await expect(call("write_blueprint", { connection: "shop", path: file })).rejects.toThrow("isn't a blueprint");
    // A name ending in .zip isn't enough: the content decides, and the foreign file has to stay as
    // it was.
    writeFileSync(path, "photos");
    await expect(call("write_blueprint", { connection: "shop", path })).rejects.toThrow("isn't a blueprint");
    expect(readFileSync(path, "utf8")).toBe("photos");
    rmSync(path);
    await call("write_blueprint", { connection: "shop", path, withRows: [{ name: "pears" }] });
    // Writing again succeeds because the file there is now a blueprint.
    await call("write_blueprint", { connection: "shop", path, withRows: [{ name: "pears" }] });
    // Counted after the writes, so the comparison at the end shows that reading asks nothing.
    const questions = asked.length;
    const { data } = await call("read_blueprint", { path });
    const script = (data["scripts"] as string[]).find((name) => name.startsWith("data/"))!;
    expect((await call("read_blueprint", { path, script })).text).toContain("Williams");
    expect(asked).toHaveLength(questions);
}, 40_000);
