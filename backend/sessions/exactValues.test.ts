/*
 * Selects a row of difficult values from each engine that has a connection, and checks that their
 * texts survive in the grid, the viewer, the clipboard and the exported files. `beforeAll` runs
 * the query once per engine, and the tests share its `result`. The formats are read back by small
 * parsers of their own here, so that a mistake in an exporter isn't hidden by matching code. The
 * SQL export is run on the same engine again and its table compared.
 */
import { mkdtempSync, readFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { DatabaseSync } from "@photostructure/sqlite";
import { afterAll, beforeAll, describe, expect, test } from "vitest";
import { exactValues } from "../../tools/exactValues.ts";
import { openWatchedSessions, type WatchedSessions } from "../../tools/sessionTest.ts";
import { unzip } from "../../tools/unzip.ts";
import { remove } from "../../tools/systems.ts";
import type { EngineId } from "../../language/engines.ts";
import { piecesOf } from "../../language/reader/index.ts";
import type { Entry } from "./requests.ts";

/** Returns the cells of a sheet's second row as a spreadsheet program shows them. */
function readSheetRow(sheet: string, columns: number): (string | null)[] {
    const row = /<row r="2">([^]*?)<\/row>/.exec(sheet)![1]!;
    // A cell that the sheet leaves out stays null, which distinguishes it from a cell with an
    // empty text.
    const cells: (string | null)[] = Array(columns).fill(null);
    for (const [, letters, attributes, content] of row.matchAll(/<c r="([A-Z]+)2" ?([^>]*)>([^]*?)<\/c>/g)) {
        // Turns column letters into an index from 0, with A counting as 1: "AB" gives 1 * 26 + 2 =
        // 28, less 1 is 27.
        const at = [...letters!].reduce((index, letter) => index * 26 + letter.charCodeAt(0) - 64, 0) - 1;
        const [, value = ""] = /<(?:v|t)[^>]*>([^]*?)<\/(?:v|t)>/.exec(content!)!;
        // `&amp;` comes after the other entities, so that `&amp;lt;` becomes `&lt;` and not `<`.
        // The codes are replaced in a single pass: `_x000D_` is a carriage return, but
        // `_x005F_x000D_` is the literal text `_x000D_`.
        const text = value
            .replaceAll("&lt;", "<")
            .replaceAll("&gt;", ">")
            .replaceAll("&amp;", "&")
            .replaceAll(/_x([\dA-F]{4})_/g, (_, code: string) => String.fromCharCode(Number.parseInt(code, 16)));
        // Sheets count days, and 25,569 is 1970-01-01: 25570.5 becomes "1970-01-02 12:00:00.000".
        // Rounding to milliseconds removes the error of the binary fraction.
        const moment = (): string =>
            new Date(Math.round((Number(value) - 25_569) * 86_400_000)).toISOString().replace("T", " ").slice(0, -1);
        // The keys are the style numbers that the exported cells carry. Another single digit makes
        // the call below throw, so a new style needs an entry here.
        const styles: Record<string, () => string> = {
            1: () => moment().slice(0, 10),
            2: () => new Date(Math.round(Number(value) * 86_400_000)).toISOString().slice(11, 19),
            3: () => moment().slice(0, 19),
            4: moment,
        };
        const style = /\bs="(\d)"/.exec(attributes!)?.[1];
        cells[at] = style ? styles[style]!() : attributes!.includes('t="b"') ? String(value === "1") : text;
    }
    return cells;
}

/** Parses one line of CSV as other programs do. */
function readCsvRow(text: string): (string | null)[] {
    // An unquoted empty field is null and a quoted one is an empty text: `a,,""` gives "a", null
    // and "". Each field must be followed by a comma or the final line break, so a line without
    // its break would lose its last field.
    return [...text.matchAll(/(?:"((?:[^"]|"")*)"|([^,\r]*))(?:,|\r\n$)/g)].map(
        ([, quoted, plain]) => quoted?.replaceAll('""', '"') ?? (plain || null),
    );
}

/** Makes different spellings of the same number equal. */
const numbers = (text: string | null): string | null => (text !== null && /^-?[\d.]+(?:e-?\d+)?$/.test(text) ? String(Number(text)) : text);

for (const [engine, { connection, settings = [], values, makeTable }] of Object.entries(exactValues)) {
    describe.runIf(connection)(`exact values of ${engine}`, () => {
        const folder = mkdtempSync(join(tmpdir(), "pelquin-values-"));
        const expected = values.map(([, text]) => text);
        // Value number `at` is column `v0`, `v1` and so on, so an index into `expected` is also a
        // column index in all tests. The names must differ, because the JSON export uses them as
        // keys.
        const select = `select ${values.map(([expression], at) => `${expression} as v${at}`).join(", ")}`;
        let watched: WatchedSessions;
        let result: Entry & { kind: "result" };

        // Fails on any error message, and returns the last result, so that results of the
        // statements before it don't matter.
        const ask = async (...statements: string[]): Promise<Entry & { kind: "result" }> => {
            const { entries } = await watched.run("tab", ...statements);
            expect(entries.filter((entry) => entry.kind === "message" && entry.severity === "error")).toEqual([]);
            return entries.findLast((entry) => entry.kind === "result")!;
        };
        beforeAll(async () => {
            // Gives a connection with a `file` a database in the temporary folder; the next line
            // moves its path there.
            new DatabaseSync(join(folder, "values.db")).close();
            const own = connection!.file ? { ...connection, file: join(folder, connection!.file) } : connection!;
            watched = openWatchedSessions(folder, { own: { engine: engine as EngineId, ...own } });
            await watched.handlers.connect("tab", "own");
            result = await ask(...settings, select);
        });
        afterAll(async () => {
            // The session ends first, because Windows can't delete a database file that is still
            // open.
            await watched.end();
            remove(folder);
        });

        /** Reads complete values, since the grid's window cuts long ones. */
        const whole = async ({ id }: { id: string }): Promise<(string | null)[]> =>
            Promise.all(
                values.map(async (_, column) => {
                    // Binary values arrive as bytes and are compared as lower-case hexadecimal
                    // digits.
                    const value = await watched.handlers.value(id, 0, column);
                    return value instanceof Uint8Array ? Buffer.from(value).toString("hex") : value;
                }),
            );

        test("are shown in the grid and in the viewer", async () => {
            const [row] = watched.rows(result);
            // The grid shows a NUL character as the visible symbol U+2400 and cuts texts after 500
            // UTF-16 units, so both differences are evened out before comparing.
            expect(row!.map((text) => text?.replaceAll("\u2400", "\0") ?? null)).toEqual(
                expected.map((text) => text?.slice(0, 500) ?? null),
            );
            expect(await whole(result)).toEqual(expected);
        });

        test("are copied to the clipboard", async () => {
            const copied = await watched.copy(result.id, { rows: [{ from: 0, to: 1 }], columns: values.map((_, column) => column) }, "csv");
            // The clipboard may write an empty text without quotes, which reads as null. That is
            // accepted only where an empty text is expected.
            expect(readCsvRow(copied).map((text, at) => text ?? (expected[at] === "" ? "" : null))).toEqual(expected);
            for (const [column, text] of expected.entries()) {
                // A single cell is copied as its bare text, without quotes even if it contains
                // tabs or line breaks; null becomes an empty text.
                expect(await watched.copy(result.id, { rows: [{ from: 0, to: 1 }], columns: [column] }, "tabs")).toBe(text ?? "");
            }
        });

        test("are exported in every format", async () => {
            const write = async (name: string, as: Parameters<WatchedSessions["write"]>[2]): Promise<Buffer> => {
                const { file, notes } = await watched.write(result.id, join(folder, name), as);
                // A note would mean that the export had something to report about these values, so
                // none may appear.
                expect(notes).toEqual([]);
                return readFileSync(file);
            };
            // Unlike the clipboard, the file must keep null and empty text apart. Without the
            // names it has just the one row that `readCsvRow` can parse.
            expect(readCsvRow((await write("a.csv", { form: "csv", withNames: false })).toString())).toEqual(expected);

            const [row] = JSON.parse((await write("a.json", { form: "json" })).toString()) as Record<string, unknown>[];
            const jsonTexts = Object.values(row!).map((value) =>
                value === null || typeof value === "string" ? value : JSON.stringify(value),
            );
            const isJson = result.columns.map(({ kind }) => kind === "json");
            // Numbers may be spelled differently in JSON, so "1.50" and 1.5 both become "1.5".
            // JSON columns are left out, since parsing loses the spacing that the server may have
            // used.
            expect(jsonTexts.filter((_, at) => !isJson[at]).map(numbers)).toEqual(expected.filter((_, at) => !isJson[at]).map(numbers));

            const { "xl/worksheets/sheet1.xml": sheet = "" } = unzip(await write("a.xlsx", { form: "xlsx" }));
            // Sheets write booleans in one way, servers in two.
            const inSheet = expected.map((text, at) =>
                result.columns[at]!.kind === "boolean" ? String(text === "1" || text === "true") : text,
            );
            expect(readSheetRow(sheet, values.length)).toEqual(inSheet);

            if (!makeTable) {
                return;
            }
            // Editors and consoles change line breaks.
            const script = (await write("a.sql", { form: "sql", table: "copy" })).toString().replaceAll("\r\n", "\n");
            const statements = piecesOf(script, engine as EngineId).map(({ start, end }) => script.slice(start, end));
            // The table has to exist before the exported statements fill it, and all must agree on
            // the name `copy`. Reading the values back through `whole` compares them uncut.
            expect(await whole(await ask(makeTable(select), ...statements, "select * from copy"))).toEqual(expected);
        });
    });
}
