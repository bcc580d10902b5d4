/*
 * Checks how guesses about a file's columns, the user's choices and an existing table together
 * decide where each column goes. The functions under test work on plain values, so the tests build
 * these by hand and need no file, server or window. Most of them call `plannedColumns` and compare
 * the resulting names, where undefined stands for a column that isn't imported. Passing undefined
 * as the table means that a new one is planned.
 */
import { expect, test } from "vitest";
import type { Column, SchemaObject } from "../../backend/metaInfo/schemaModel.ts";
import type { GuessedColumn } from "../../backend/data-import/requests.ts";
import type { EngineId } from "../../language/engines.ts";
import { baseType, missingColumns, plannedColumns, proposedName, tableColumn } from "./importPlan.ts";
import type { ImportState } from "./importState.ts";

/**
 * Returns a guess with a date type that says nothing about the order of day and month. `more` is
 * spread last, so it replaces these defaults.
 */
const column = (name: string, more: Partial<GuessedColumn>): GuessedColumn => ({
    name,
    type: { kind: "date" },
    empty: "null",
    hasEmpty: false,
    ...more,
});

test("an answer about dates applies only to the columns that leave it open", () => {
    const columns = [column("ordered", { dayFirst: false }), column("born", { openDate: "03/04/2026" })];
    const form = { kind: "delimited", encoding: "utf-8", delimiter: ",", hasNames: true, width: 2 } as const;
    const planned = plannedColumns({ file: "x.csv", known: {}, columns: {}, dayFirst: true }, { columns, form }, "pgsql", [], undefined);
    // The values of `ordered` have settled the order as month first, and that wins over the user's
    // answer. `born` leaves it open, so the answer applies.
    expect(planned.map((own) => own.column?.dayFirst)).toEqual([false, true]);
});

test("a user-defined type takes the same values as the type that it is based on", () => {
    const body = { form: "domain", base: "money", nullable: true, expression: "", checks: [] };
    const types = [{ kind: "type", schema: "dbo", name: "Amount", body }] as unknown as SchemaObject[];
    // The type is recognised with and without brackets. `int` matches no user-defined type and is
    // returned as it is.
    expect(["[dbo].[Amount]", "dbo.Amount", "int"].map((type) => baseType("mssql", type, types))).toEqual(["money", "money", "int"]);
});

test("a proposed name is short enough for the server", () => {
    const name = proposedName("pgsql", "Продажи по регионам за первый квартал 2026 года", "new_table");
    // The limit counts bytes, not characters: in UTF-8 a Cyrillic letter takes two, so the
    // complete name would have 47 characters but 83 bytes.
    expect(Buffer.byteLength(name)).toBeLessThan(63);
    // The shortened name has to be a piece of the complete one, which also rules out the fallback
    // `new_table`.
    expect("продажи_по_регионам_за_первый_квартал_2026_года").toContain(name);
});

test("the settings of a column follow it when the file is read again with other columns", () => {
    const [shelf, amount, price] = [column("shelf", {}), column("amount", {}), column("price", {})];
    const form = { kind: "xlsx", sheet: "One", hasNames: true, from: 1 } as const;
    // The keys are the positions at the time of the choice, and `of` is the name that the column
    // had there. An `into` of null leaves the column out, whereas a missing one would accept the
    // proposed name.
    const state: ImportState = { file: "", known: {}, columns: { 1: { of: "amount", into: "pieces" }, 2: { of: "price", into: null } } };
    const planned = (columns: GuessedColumn[]) =>
        plannedColumns(state, { columns, form }, "sqlite", [], undefined).map(({ column }) => column?.name);
    expect(planned([shelf, amount, price])).toEqual(["shelf", "pieces", undefined]);
    // `amount` is now at position 0, which has no choice, so the one stored under 1 is found by
    // its name. `shelf` is now at position 2, but must not take over the choice made for `price`.
    expect(planned([amount, price, shelf])).toEqual(["pieces", undefined, "shelf"]);
});

test("a column goes into the table's column with exactly its name before any similar one", () => {
    const form = { kind: "delimited", encoding: "utf-8", delimiter: ",", hasNames: true, width: 3 } as const;
    const table = ["line_1", "line1", "Zip code"].map((name) => ({
        name,
        written: "text",
        type: { kind: "text" } as const,
        takesNull: true,
        hasValue: false,
        isComputed: false,
    }));
    const columns = ["line_1", "line1", "zip_code"].map((name) => column(name, {}));
    const planned = plannedColumns({ file: "", known: {}, columns: {} }, { columns, form }, "pgsql", [], table);
    // Without punctuation, `line_1` and `line1` are the same, so comparing only simplified names
    // would mix them up. `zip_code` has no exact counterpart and finds `Zip code` because both
    // become `zipcode`.
    expect(planned.map((own) => own.column?.name)).toEqual(["line_1", "line1", "Zip code"]);
});

test("a file without names has its columns in the table's order, with or without the computed ones", () => {
    const form = { kind: "delimited", encoding: "utf-8", delimiter: ",", hasNames: false, width: 3 } as const;
    const table = ["price", "total", "code"].map((name) => ({
        name,
        written: "text",
        type: { kind: "text" } as const,
        takesNull: true,
        hasValue: false,
        isComputed: name === "total",
    }));
    const intoOf = (width: number): (string | undefined)[] => {
        const columns = Array.from({ length: width }, () => column("", {}));
        return plannedColumns({ file: "", known: {}, columns: {} }, { columns, form }, "pgsql", [], table).map((own) => own.column?.name);
    };
    // With three columns, the file is as wide as the table, so its second one belongs to the
    // computed `total` and is dropped. With two, the computed column is skipped and the second one
    // goes into `code`.
    expect([intoOf(3), intoOf(2)]).toEqual([
        ["price", undefined, "code"],
        ["price", "code"],
    ]);
});

test("the file's own numbers go into a column that counts up, and columns without any values are left out where nobody misses them", () => {
    const id = { name: "id", type: "int", nullable: false, comment: "", options: {} };
    const isComputed = (engine: EngineId, value: Column["value"]): boolean =>
        tableColumn(engine, { ...id, value }, { kind: "integer", bits: 32 }).isComputed;
    const counting = { from: "identity", always: true, options: {} } as const;
    // Only in Oracle does a column that always counts up refuse the file's numbers, so there it is
    // treated like a computed one.
    expect((["mssql", "pgsql", "oracle"] as const).map((engine) => isComputed(engine, counting))).toEqual([false, false, true]);
    expect(isComputed("pgsql", { from: "expression", expression: "a + 1", stored: true })).toBe(true);
    // Otherwise, nothing could be imported into a table with such columns, since they never get a value.
    const changes = [
        { ...id, type: "timestamp", value: { from: "nothing" } as const },
        { ...id, type: "datetime2(7)", value: { from: "nothing" } as const, options: { "generated always as row": "start" } },
    ].map((own) => tableColumn("mssql", own, { kind: "other", engine: "mssql", type: "" }));
    // Both columns refuse NULL and have no value of their own, so they would be listed as missing
    // if they didn't count as computed.
    expect(missingColumns(changes, [])).toEqual([]);

    const form = { kind: "delimited", encoding: "utf-8", delimiter: ",", hasNames: true, width: 1 } as const;
    const table = [tableColumn("pgsql", { ...id, value: counting }, { kind: "integer", bits: 32 })];
    // A text length of 0 means that the file's column has no values. The table's `id` refuses NULL
    // but can fill itself, so an empty column is left out instead of supplying nothing.
    const goesInto = (length: number): string | undefined => {
        const columns = [column("id", { type: { kind: "text", length } })];
        return plannedColumns({ file: "", known: {}, columns: {} }, { columns, form }, "pgsql", [], table)[0]!.column?.name;
    };
    // Without any values, the server numbers the rows.
    expect([goesInto(3), goesInto(0)]).toEqual(["id", undefined]);

    // Spreadsheets often write such columns behind the last one.
    const columns = [column("note", { type: { kind: "text", length: 0 } }), column("", { type: { kind: "text", length: 0 } })];
    const names = (choices: ImportState["columns"]) =>
        plannedColumns({ file: "", known: {}, columns: choices }, { columns, form }, "pgsql", [], undefined).map((own) => own.column?.name);
    // A name is enough to keep an empty column in a new table. The second one has neither a name
    // nor values.
    expect(names({})).toEqual(["note", undefined]);
    // Choosing a type shows that the user wants the column, so it is kept and named after its
    // position, counted from 1.
    expect(names({ 1: { type: { kind: "text" } } })).toEqual(["note", "column_2"]);
});
