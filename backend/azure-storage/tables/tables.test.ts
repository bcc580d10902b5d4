/*
 * Checks the table code against a storage emulator: values read back exactly, exports imported
 * again, imports resumed after a failure, and batches with outdated etags or lost answers. The
 * tests share one port, one signal and one temporary folder, and keep apart by using tables of
 * their own. Where a failure is needed, a test copies the port or the import's functions and
 * replaces a single method, so the remaining calls still reach the emulator.
 */
import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, expect, test } from "vitest";
import { databaseServer } from "../../../tools/databaseServers.ts";
import { emulatorClients } from "../../../tools/storageEmulator.ts";
import type { EntityValue } from "./entityValues.ts";
import { exportEntities } from "./exportEntities.ts";
import { checkFile, tablesIo } from "./import/importFile.ts";
import type { ImportJobInputs } from "./import/job/importJobInputs.ts";
import { runImportAttempt, SOURCE_CHANGED_MESSAGE } from "./import/job/importRun.ts";
import { createSdkTablePort } from "./sdkTablePort.ts";
import type { Entity, EntityWrite } from "./tablePort.ts";
import { executeTableWrites, type WrittenEntities } from "./tableWrites.ts";

/**
 * Two tests spread this object to replace one method, and a spread copies own properties only. The
 * methods must therefore sit on the object itself, not on a class prototype.
 */
const tables = createSdkTablePort(emulatorClients((await databaseServer("storage"))!), "shopfiles");
const { signal } = new AbortController();
const folder = mkdtempSync(join(tmpdir(), "pelquin-entities-"));
afterAll(() => rmSync(folder, { recursive: true }));

const call = { signal, send: async () => {} };
type Write = EntityWrite & { without?: string[] };
/**
 * Names each write after its keys, such as odd/0001, because results report entities by name.
 */
const write = (table: string, ...writes: Write[]): Promise<WrittenEntities> => {
    const named = writes.map((one) => ({ ...one, name: `${one.partition}/${one.row}` }));
    return executeTableWrites(tables, table, named, signal, async () => {});
};
const add = (partition: string, row: string, values: Entity["values"] = {}): Write => ({ does: "add", partition, row, values });

/**
 * The texts have the exact form in which they must come back, so a whole Double keeps its .0. The
 * Int64 is 2^53 + 1, which a JavaScript number can't hold, and the DateTime has seven decimals
 * where a Date keeps three. One string contains parts that look like JSON members and must not be
 * taken for them.
 */
const values: Record<string, EntityValue> = {
    whole: { type: "Double", text: "3.0" },
    below: { type: "Double", text: "-0.5" },
    huge: { type: "Double", text: "1e+300" },
    none: { type: "Double", text: "NaN" },
    endless: { type: "Double", text: "-Infinity" },
    count: { type: "Int32", text: "3" },
    track: { type: "Int64", text: "9007199254740993" },
    sentAt: { type: "DateTime", text: "2026-12-30T08:14:02.1234567Z" },
    id: { type: "Guid", text: "0f8fad5b-d9cb-469f-a165-70867728950e" },
    bytes: { type: "Binary", text: "00ff03" },
    yes: { type: "Boolean", text: "true" },
    empty: { type: "String", text: "" },
    text: { type: "String", text: `ü "x":3.0, \\ "timestamp":1 \n 😀` },
    // The vendor's client uses these names itself.
    timestamp: { type: "Double", text: "7.0" },
    rowKey: { type: "String", text: "own" },
    etag: { type: "Int64", text: "5" },
};

test("every value is read back as it was written", async () => {
    await tables.create("exactValues");
    const keys = ["a b%41", "o'k ü", "😀 &+=;", ""];
    expect(await write("exactValues", ...keys.map((row) => add("p'ä", row, values)))).toMatchObject({ refused: [], conflicts: [] });
    const { entities } = await tables.page("exactValues", "", undefined, 100, signal);
    expect(new Set(entities.map(({ row }) => row))).toEqual(new Set(keys));
    entities.forEach((entity) => expect(entity.values).toEqual(values));
    for (const row of keys.filter((key) => key !== "")) {
        expect((await tables.look("exactValues", { partition: "p'ä", row }, signal))?.values).toEqual(values);
    }
    await expect(tables.create("exactValues")).rejects.toThrow("A table named exactValues already exists.");
});

test("exported entities are identical after an import", async () => {
    await tables.create("exported");
    await tables.create("imported");
    // Two columns have the same names as in the other values but different types, so one type per
    // column isn't enough for the file. The first string ends in what looks like a type and must
    // still stay a string.
    const others: Entity["values"] = {
        whole: { type: "String", text: "5\u00a0Int32" },
        count: { type: "Int64", text: "4" },
        more: values["yes"]!,
    };
    // A leading space, quotes and a comma in the row keys must survive the CSV file. The first
    // entity has an empty string where the third has no value, and the export must keep these
    // apart.
    await write("exported", add("a", "1", values), add("a", " 2", others), add("b", '"3", ', {}));
    const file = join(folder, "all.csv");
    let isBusy = true;
    // Fails the first page with a 503. The export is called once, so it has to try again by
    // itself.
    const busy: typeof tables = {
        ...tables,
        async page(...given) {
            if (isBusy) {
                isBusy = false;
                throw Object.assign(new Error("busy"), { statusCode: 503 });
            }
            return tables.page(...given);
        },
    };
    expect(await exportEntities(busy, "exported", "", file, call)).toBe(3);
    const { stamp, of, broken } = await checkFile(call, file);
    expect({ of, broken }).toEqual({ of: 3, broken: [] });
    const inputs: ImportJobInputs = { account: "", table: "imported", file, stamp, of, existing: "keep", done: 0, kept: 0 };
    await runImportAttempt(inputs, tablesIo(tables), signal, async () => {});
    const [one, other] = await Promise.all(["exported", "imported"].map((table) => tables.page(table, "", undefined, 10, signal)));
    expect(other!.entities).toMatchObject(one!.entities.map(({ partition, row, values }) => ({ partition, row, values })));
});

test("an import continues where it stopped unless its file has changed, and reports invalid lines", async () => {
    await tables.create("goesOn");
    const file = join(folder, "parcels.csv");
    // Row 4999 belongs to p1, as 4999 % 3 is 1, and weighs 4999.5. The line p0,0,7 added below
    // repeats the keys of the first row, which makes 5001 lines, and the later line must win.
    const lines = Array.from({ length: 5000 }, (_, at) => `p${at % 3},${at},${at}.5`);
    writeFileSync(file, ["PartitionKey,RowKey,weight (Double)", ...lines, "p0,0,7"].join("\n"));
    const { stamp, of } = await checkFile(call, file);
    let inputs: ImportJobInputs = { account: "", table: "goesOn", file, stamp, of, existing: "replace", done: 0, kept: 0 };
    const io = tablesIo(tables);
    let batches = 0;
    const breaking: typeof io = {
        ...io,
        write: async (...given) => {
            batches += 1;
            if (batches > 30) {
                throw new Error("The network is gone.");
            }
            return io.write(...given);
        },
    };
    // Each note makes a new object, so inputs holds the latest progress for the next attempt,
    // while half keeps its old state.
    const note = async (progress: Partial<ImportJobInputs>): Promise<void> => void (inputs = { ...inputs, ...progress });
    await expect(runImportAttempt(inputs, breaking, signal, note)).rejects.toThrow("The network is gone.");
    expect(inputs.done).toBeGreaterThan(0);
    expect(inputs.done).toBeLessThan(5001);
    const half = inputs;
    await runImportAttempt(inputs, io, signal, note);
    expect(inputs.done).toBe(5001);
    expect((await tables.look("goesOn", { partition: "p0", row: "0" }, signal))!.values).toEqual({
        weight: { type: "Double", text: "7.0" },
    });
    expect((await tables.look("goesOn", { partition: "p1", row: "4999" }, signal))!.values).toEqual({
        weight: { type: "Double", text: "4999.5" },
    });

    // The last 300 rows are in the table already, and p0,new isn't. With "keep", 301 lines are
    // done and 300 of them kept, so kept lines count as done too.
    writeFileSync(file, ["PartitionKey,RowKey,weight (Double)", ...lines.slice(-300), "p0,new,7"].join("\n"));
    inputs = { ...inputs, ...(await checkFile(call, file)), existing: "keep", done: 0, kept: 0 };
    await runImportAttempt(inputs, io, signal, note);
    expect(inputs).toMatchObject({ done: 301, kept: 300 });

    writeFileSync(file, "PartitionKey,RowKey,weight (Double),note\np,1,heavy,\np/1,2,1,\np,3,1 Int32,x\n,4,,\n");
    await expect(runImportAttempt(half, io, signal, note)).rejects.toThrow(SOURCE_CHANGED_MESSAGE);
    expect(await checkFile(call, file)).toMatchObject({
        of: 1,
        untyped: ["note"],
        brokenCount: 3,
        broken: [
            { line: 2, why: `weight: "heavy" isn't a valid Double.` },
            { line: 3, why: "PartitionKey: a key can't contain / \\ # ? or control characters." },
            { line: 5, why: "PartitionKey is missing." },
        ],
    });

    writeFileSync(file, "PartitionKey,RowKey,note,note (Int32)\np,1,a,1\n");
    await expect(checkFile(call, file)).rejects.toThrow("has two columns named note");
}, 30_000);

test("a batch is written completely or not at all, and never overwrites the changes of others", async () => {
    await tables.create("batches");
    // Alternates between two partitions of 125 entities. A batch takes at most 100, so each
    // partition needs two, with 100 and 25. The padding makes the order of the keys as text match
    // their numbers, on which the pages below rely.
    const rows = Array.from({ length: 250 }, (_, at) => add(at % 2 ? "odd" : "even", String(at).padStart(4, "0")));
    const { saved } = await write("batches", ...rows);
    expect(saved).toHaveLength(250);
    const etagOf = (name: string): string => saved.find((one) => one.name === name)!.etag;
    const one = { type: "Int32", text: "1" } as const;
    await write("batches", {
        does: "change",
        partition: "odd",
        row: "0001",
        etag: etagOf("odd/0001"),
        values: { a: one, b: one },
    });

    const remove = (partition: string, row: string): Write => ({ does: "delete", partition, row, etag: etagOf(`${partition}/${row}`) });
    // Makes one batch per partition. In the odd one, 0001 has an outdated etag, so 0003 stays as
    // well, but isn't a conflict because its own etag still matches. In the even one, 0004 already
    // exists. An add has no etag to compare, so it is reported as refused, and 0002 isn't blamed.
    const tried = await write("batches", remove("odd", "0001"), remove("odd", "0003"), remove("even", "0002"), add("even", "0004"));
    expect(tried).toMatchObject({
        saved: [],
        conflicts: [{ name: "odd/0001", now: { values: { a: one, b: one } } }],
        refused: [{ name: "even/0004", why: "An entity with these keys already exists." }],
    });
    expect((await tables.page("batches", "PartitionKey eq 'odd'", undefined, 1000, signal)).entities).toHaveLength(125);

    const { etag } = tried.conflicts[0]!.now!;
    // Uses the etag from the conflict. Because of the value to remove, the entity is read first
    // and then replaced: a is dropped, b kept and c added, in the same batch as the deletion.
    const changed = await write(
        "batches",
        { does: "change", partition: "odd", row: "0001", etag, values: { c: one }, without: ["a"] },
        remove("odd", "0003"),
    );
    expect(changed.saved).toHaveLength(2);
    const { entities, next } = await tables.page("batches", "PartitionKey eq 'odd'", undefined, 2, signal);
    expect(entities.map(({ row, values }) => [row, values])).toEqual([
        ["0001", { b: one, c: one }],
        ["0005", {}],
    ]);
    expect((await tables.page("batches", "PartitionKey eq 'odd'", next, 2, signal)).entities[0]!.row).toBe("0007");
});

test("an entity is deleted and created with the same keys in one step, and isn't mistaken for someone else's if the answer is lost", async () => {
    await tables.create("again");
    const { saved } = await write("again", add("p", "1", { old: values["yes"]! }), add("p", "2"));
    const one: Write & { name?: string } = { does: "delete", partition: "p", row: "1", etag: saved[0]!.etag };
    // The first two have the same keys, which one batch can't contain twice. They are joined into
    // a single replacement with the etag of the deleted entity, yet both names are reported as
    // saved, the deleted one first. That is why "other" has the index 2 further down.
    const both = [
        { ...one, name: "old" },
        { ...add("p", "1", { count: values["count"]! }), name: "new" },
        { ...add("p", "3"), name: "other" },
    ];
    const made = await executeTableWrites(tables, "again", both, signal, async () => {});
    expect(made.saved.map(({ name }) => name)).toEqual(["old", "new", "other"]);
    expect((await tables.look("again", { partition: "p", row: "1" }, signal))!.values).toEqual({ count: values["count"] });

    // Writes everything twice and returns only the second answer, as if the first had been lost.
    // The service refuses the repetition, and the entities must then be recognized as already
    // written.
    const losing = {
        ...tables,
        async write(...given: Parameters<typeof tables.write>) {
            await tables.write(...given);
            return tables.write(...given);
        },
    };
    const { etag } = saved[1]!;
    // One write of each kind that is compared differently: a change by its own values, an addition
    // by all values, and a deletion by the entity's absence.
    const lost: Write[] = [
        { does: "change", partition: "p", row: "2", etag, values: { count: values["count"]! } },
        add("p", "4", values),
        { does: "delete", partition: "p", row: "3", etag: made.saved[2]!.etag },
    ];
    const named = lost.map((write) => ({ ...write, name: write.row }));
    const told = await executeTableWrites(losing, "again", named, signal, async () => {});
    expect(told).toMatchObject({ saved: [{ name: "2" }, { name: "4" }, { name: "3", etag: "" }], conflicts: [], refused: [] });

    await tables.remove("again");
    // A missing table isn't the fault of a single write, so the error ends the run and appears in
    // ended instead of refused.
    expect((await write("again", add("p", "5"))).ended).toContain("There is no table with this name.");
});
