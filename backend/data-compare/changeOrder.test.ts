/*
 * Tests the order of changes against a real SQLite database, and the literals that find rows on
 * SQL Server. The first test builds two random tables for each of 300 seeds, derives their
 * differences, and runs the statements one by one in the order that `changeOrder` yields. SQLite
 * itself is the judge: it refuses a statement that breaks a key, and in the end the target must
 * equal the source.
 */
import { DatabaseSync } from "@photostructure/sqlite";
import { expect, test } from "vitest";
import type { AskRows } from "../catalogQuery.ts";
import { readTable } from "../metaInfo/tableReader.ts";
import type { Cell } from "../sessions/engineSession.ts";
import { changeOrder } from "./changeOrder.ts";
import type { DifferenceKind } from "./compareTypes.ts";
import type { Difference } from "./differences.ts";
import type { OrderedTable } from "./keyRules.ts";
import { changedTable, writtenChange, writtenUpdate } from "./scriptGenerator.ts";

/** Returns the same numbers in each run. */
function randomNumbers(seed: number): (below: number) => number {
    // Seed 1 gives the state 1,103,527,590, about 0.51 of the modulus, so `random(4)` first
    // returns 2. A failing seed can thus be repeated exactly.
    let state = seed;
    return (below) => {
        state = (state * 1_103_515_245 + 12_345) % 2_147_483_648;
        return Math.floor((state / 2_147_483_648) * below);
    };
}

type Rows = Map<string, Cell[]>;
const columns = ["id", "code", "place", "boss", "chief"];

/** People with codes, places and bosses. Everybody has a unique place, and a chief who is the same person or comes earlier. */
function randomPeople(random: (below: number) => number): Rows {
    // Each of the 12 possible people exists with a chance of three in four, so the two tables
    // share most people but not all. The ids stay in ascending order, which the final comparison
    // needs.
    const ids = Array.from({ length: 12 }, (_, id) => String(id)).filter(() => random(4) > 0);
    const shuffled = (values: string[]): string[] => values.toSorted(() => random(3) - 1);
    // Codes and places are numbered from 0 in both tables, so the same values turn up at other
    // people. Such swaps make changes wait for each other in circles.
    const codes = shuffled(ids.map((_, at) => `c${at}`));
    const places = shuffled(ids.map((_, at) => String(at)));
    const any = (): string => ids[random(ids.length)]!;
    return new Map(
        ids.map((id, at) => [
            id,
            [id, random(5) === 0 ? null : codes[at]!, places[at]!, random(3) === 0 ? null : any(), ids[random(at + 1)]!],
        ]),
    );
}

function differencesOf(target: Rows, source: Rows): Difference[] {
    const found: Omit<Difference, "number">[] = [];
    for (const [id, wanted] of source) {
        const own = target.get(id);
        // These are positions in `columns`. A missing row has no `own`, so the list stays empty
        // and the row is recorded only because it is absent.
        const differing = [...wanted.keys()].filter((at) => own && own[at] !== wanted[at]);
        if (!own || differing.length > 0) {
            found.push({ kind: own ? "changed" : "missing", differing, wanted, own: own ?? wanted });
        }
    }
    for (const [id, own] of target) {
        if (!source.has(id)) {
            found.push({ kind: "extra", differing: [], wanted: own, own });
        }
    }
    // Numbers start at 1 and run through all kinds together. The `at` function below relies on
    // this when it subtracts 1.
    return found.map((difference, at) => ({ ...difference, number: at + 1 }));
}

test("the changes of any rows come in an order that all keys allow", async () => {
    for (let seed = 1; seed <= 300; seed++) {
        const random = randomNumbers(seed);
        const [target, source] = [randomPeople(random), randomPeople(random)];
        const database = new DatabaseSync(":memory:", { returnArrays: true });
        database.exec(
            `create table people(id integer primary key, code text unique, place int not null unique, boss int references people, chief int not null references people);
            pragma foreign_keys = off`,
        );
        // Foreign keys are off during these inserts because a boss may have a higher id than the
        // row that refers to it.
        const insert = database.prepare("insert into people values(?, ?, ?, ?, ?)");
        target.forEach((row) => insert.run(...(row as (string | null)[])));
        // From here SQLite checks each statement as soon as it runs, so a wrong order fails at
        // once.
        database.exec("pragma foreign_keys = on");
        const ask: AskRows = async ({ text, parameters = [] }) => database.prepare(text).all(...parameters) as unknown as Cell[][];
        const table = (await readTable("sqlite", ask, { schema: "", name: "people" }))!;
        const differences = differencesOf(target, source);
        const ordered: OrderedTable = {
            table,
            columns,
            key: [0],
            foldsKey: false,
            keyTexts: columns.map(() => String),
            ofKind: (kind: DifferenceKind) => differences.filter((difference) => difference.kind === kind),
            at: (number) => differences[number - 1]!,
        };
        const compared = table.columns.map(({ name, type }, at) => {
            const column = { name, type, kind: "number" } as const;
            return { target: column, source: column, isKey: at === 0 };
        });
        const written = changedTable("sqlite", "sqlite", table, compared, table, false);
        const statements: string[] = [];
        const run = (): void => {
            for (const { difference, without, completes, loosens } of changeOrder([ordered])) {
                // `completes` sets the wanted values and `loosens` sets NULL. Without either the
                // list is empty, and the whole change is written. A new row has its wanted values
                // as `own` too, so a later update can still find it by its key.
                const values = [...(completes ?? loosens ?? [])].map((at): [number, Cell] => [
                    at,
                    completes ? difference.wanted[at]! : null,
                ]);
                const { sql } =
                    values.length > 0 ? writtenUpdate(written, difference.own, values) : writtenChange(written, difference, without)!;
                statements.push(sql);
                database.exec(sql);
            }
        };
        // The seed is part of the message, so that a failing case can be run alone.
        expect(run, `seed ${seed}`).not.toThrow();
        const now = database.prepare("select id, code, place, boss, chief from people order by id").all() as unknown as (
            | string
            | number
            | null
        )[][];
        // The integer columns turned the texts into numbers, so they are turned back before they
        // are compared.
        expect(now.map((row) => row.map((value) => (value === null ? null : String(value))))).toEqual([...source.values()]);
        database.close();
    }
});

test("SQL Server can find rows by an index on a varchar key", () => {
    const column = { name: "code", type: "varchar(9)", kind: "text" } as const;
    const written = changedTable(
        "mssql",
        "mssql",
        { schema: "dbo", name: "t" },
        [{ target: column, source: column, isKey: true }],
        undefined,
        false,
    );
    const deleted = (key: string) => writtenChange(written, { number: 1, kind: "extra", own: [key], wanted: [null], differing: [] })!.sql;
    // A plain literal keeps the comparison in varchar. An N literal would be nvarchar, which takes
    // precedence and makes the server convert the column instead. The apostrophe is doubled.
    expect(deleted("a'b")).toContain("WHERE code = 'a''b'");
    expect(deleted("é")).toContain("WHERE code = N'é'");
});
