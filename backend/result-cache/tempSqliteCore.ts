// The file of one result. Table `r0` has the first columns of the result, `r1` the next ones, and so on; the rowid is the row number, from
// 1. Table `apart` has the complete values of those that are cut in their row.
import { DatabaseSync, type StatementSyncInstance } from "@photostructure/sqlite";
import { iterateRows } from "../query-engine-adapters/sqliteDriver.ts";
import type { Cell } from "../sessions/engineSession.ts";
import type { RowWindow } from "../sessions/requests.ts";
import type { ResultSource } from "./resultSource.ts";
import { decodeWhole, encodeApart, liesApart, shownText } from "./sqliteTypeEncoding.ts";

/** SQLite allows up to 2000 columns per table. */
const columnsInTable = 1000;

/** How long a reader and a writer wait for each other (ms), which rarely happens. */
export const patience = 1000;

/** Returns the columns of each table for a result with this many columns. Even a result without columns can have rows. */
export function tablesOf(columns: number): { name: string; columns: string[] }[] {
    return Array.from({ length: Math.max(1, Math.ceil(columns / columnsInTable)) }, (_, table) => {
        const first = table * columnsInTable;
        const count = Math.max(1, Math.min(columnsInTable, columns - first));
        return { name: `r${table}`, columns: Array.from({ length: count }, (_, at) => `c${first + at}`) };
    });
}

/** Returns the FROM clause for the tables with these columns. `r0` is always included, since it has the row number. */
export function fromTables(columns: number[]): string {
    const [first, ...others] = new Set([0, ...columns.map((column) => Math.floor(column / columnsInTable))]);
    return [`r${first}`, ...others.map((table) => `r${table} on r${table}.rowid = r0.rowid`)].join(" join ");
}

/**
 * Reads a result while it is being written and afterwards, even if its writer has crashed. `order` is the file of an arrangement, whose row
 * positions are used.
 */
export function createTempSqliteReadPath(path: string, order?: string): ResultSource {
    const database = new DatabaseSync(path, { readOnly: true, timeout: patience, returnArrays: true });
    if (order !== undefined) {
        database.prepare("attach ? as arrangement").run(order);
    }
    const statements = new Map<string, StatementSyncInstance>();
    const prepare = (sql: string): StatementSyncInstance => {
        let statement = statements.get(sql);
        if (!statement) {
            statement = database.prepare(sql);
            statements.set(sql, statement);
        }
        return statement;
    };
    const select = (what: string[], columns: number[]): string =>
        order === undefined
            ? `select ${what.join()} from ${fromTables(columns)} where r0.rowid between ? and ?`
            : `select ${what.join()} from arrangement.o cross join ${fromTables(columns)} where o.place between ? and ? and r0.rowid = o.r order by o.place`;
    const rowAt = (place: number): number | undefined =>
        order === undefined
            ? place + 1
            : (prepare("select r from arrangement.o where place = ?").get(place + 1) as [number] | undefined)?.[0];
    const whole = (row: number, column: number): string | Uint8Array | undefined => {
        const found = prepare("select isText, stored from apart where r = ? and c = ?").get(row, column) as
            | [number, string | Uint8Array]
            | undefined;
        return found && decodeWhole({ isText: found[0] === 1, stored: found[1] });
    };
    const hasApart = (): boolean => prepare("select 1 from apart limit 1").get() !== undefined;

    return {
        window(first, count, firstColumn, lastColumn) {
            const columns = Array.from({ length: lastColumn - firstColumn + 1 }, (_, at) => firstColumn + at);
            const found = prepare(select(["r0.rowid", ...columns.map((column) => `c${column}`)], columns)).all(
                first + 1,
                first + count,
            ) as unknown as [number, ...Cell[]][];
            const cut: RowWindow["cut"] = [];
            if (found.length > 0 && hasApart()) {
                const lengths = prepare("select c, length from apart where r = ? and c between ? and ?");
                for (const [at, [row]] of found.entries()) {
                    for (const [column, length] of lengths.all(row, firstColumn, lastColumn) as unknown as [number, number][]) {
                        cut.push([first + at, column, length]);
                    }
                }
            }
            return { rows: found.map(([, ...cells]) => cells.map(shownText)), cut };
        },
        value(place, column) {
            const row = rowAt(place);
            if (row === undefined) {
                return null;
            }
            const inRow = prepare(`select c${column} from ${fromTables([column])} where r0.rowid = ?`).get(row) as [Cell] | undefined;
            return whole(row, column) ?? inRow?.[0] ?? null;
        },
        *rows(from, to, columns) {
            const mayLieApart = hasApart();
            // Not a shared statement, since another caller may read the same columns before this one has finished.
            const all = database.prepare(select(["r0.rowid", ...columns.map((column) => `c${column}`)], columns));
            for (const [row, ...cells] of iterateRows<[number, ...Cell[]]>(all, from + 1, to)) {
                if (mayLieApart) {
                    for (const [column] of prepare("select c from apart where r = ?").all(row) as unknown as [number][]) {
                        for (let at = columns.indexOf(column); at >= 0; at = columns.indexOf(column, at + 1)) {
                            cells[at] = whole(row, column)!;
                        }
                    }
                }
                yield cells;
            }
        },
        close: () => database.close(),
    };
}

export interface ResultWriter {
    /** Readers can see the row within 50 ms, and the first rows immediately. */
    add(row: Cell[]): void;
    /** Returns the number of rows that can be read. */
    close(): number;
}

/** How long new rows are collected (ms) before readers can see them. */
const gathering = 50;

/**
 * The first rows are written without prepared statements, because the file stays open until those are garbage collected. A loop may produce
 * thousands of small results.
 */
const fewRows = 50;

const literal = (value: Cell): string =>
    value === null ? "null" : typeof value === "string" ? `'${value.replaceAll("'", "''")}'` : `x'${Buffer.from(value).toString("hex")}'`;

interface Table {
    name: string;
    first: number;
    count: number;
    insert?: StatementSyncInstance;
    insertTogether?: StatementSyncInstance;
    together: number;
    waiting: Cell[];
}

/**
 * Writes a result's file. `committed` is called with the number of rows that can be read. `failed` is called once if no more rows can be
 * stored, for example on a full disk; the rows before that stay.
 */
export function createResultWriter(
    path: string,
    columns: number,
    { firstLook, committed, failed }: { firstLook: number; committed: (rows: number) => void; failed: (error: Error) => void },
): ResultWriter {
    let database: InstanceType<typeof DatabaseSync> | undefined;
    let rows = 0;
    let kept = 0;
    let isBroken = false;
    let timer: NodeJS.Timeout | undefined;
    let tables: Table[] = [];
    let insertApart: StatementSyncInstance | undefined;

    /** Any write can fail on a full disk, including a commit by the timer. */
    const attempt = (write: () => void): void => {
        if (!isBroken) {
            try {
                write();
            } catch (error) {
                isBroken = true;
                clearTimeout(timer);
                failed(error as Error);
            }
        }
    };
    const keepApart = (column: number, value: string | Uint8Array): string | Uint8Array => {
        const { shown, whole } = encodeApart(value);
        insertApart ??= database!.prepare("insert into apart values(?, ?, ?, ?, ?)");
        insertApart.run(rows, column, whole.length, whole.isText ? 1 : 0, whole.stored);
        return shown;
    };
    const insertOf = ({ name, count }: Table, together: number): StatementSyncInstance => {
        const row = `(${Array(count).fill("?").join()})`;
        return database!.prepare(`insert into ${name} values${Array(together).fill(row).join()}`);
    };
    const write = (table: Table): void => {
        const { name, count, together, waiting } = table;
        table.waiting = [];
        if (rows > fewRows && waiting.length === together * count) {
            (table.insertTogether ??= insertOf(table, together)).run(...waiting);
            return;
        }
        const values: string[] = [];
        for (let at = 0; at < waiting.length; at += count) {
            const row = waiting.slice(at, at + count);
            if (rows > fewRows) {
                (table.insert ??= insertOf(table, 1)).run(...row);
            } else {
                values.push(`(${row.map(literal).join()})`);
            }
        }
        database!.exec(values.length > 0 ? `insert into ${name} values${values.join()}` : "");
    };
    const commit = (): void =>
        attempt(() => {
            clearTimeout(timer);
            timer = undefined;
            tables.forEach(write);
            if (database!.isTransaction) {
                database!.exec("commit");
                kept = rows;
                committed(rows);
            }
        });

    attempt(() => {
        database = new DatabaseSync(path, { timeout: patience });
        database.exec(
            "pragma synchronous=off; pragma page_size=8192; pragma journal_mode=wal; pragma wal_autocheckpoint=4000; pragma cache_size=-8000; begin",
        );
        tables = tablesOf(columns).map(({ name, columns: names }, at) => {
            database!.exec(`create table ${name}(${names.join()})`);
            return {
                name,
                first: at * columnsInTable,
                count: names.length,
                // Inserting eight rows at once takes two thirds of the time. SQLite allows up to 32,766 values.
                together: Math.max(1, Math.min(8, Math.floor(32_000 / names.length))),
                waiting: [],
            };
        });
        // The length comes before the value, so that it can be read without the value's pages.
        database.exec("create table apart(r, c, length, isText, stored, primary key(r, c)) without rowid; commit");
    });

    return {
        add: (row) =>
            attempt(() => {
                if (!timer) {
                    database!.exec("begin");
                    timer = setTimeout(commit, gathering);
                }
                rows++;
                for (const table of tables) {
                    const { first, count, waiting } = table;
                    for (let column = first; column < first + count; column++) {
                        const value = row[column] ?? null;
                        waiting.push(value !== null && liesApart(value) ? keepApart(column, value) : value);
                    }
                    if (rows === fewRows || (rows > fewRows && waiting.length === table.together * count)) {
                        write(table);
                    }
                }
                if (rows === firstLook) {
                    commit();
                }
            }),
        close() {
            if (timer) {
                commit();
            }
            try {
                database?.close();
            } catch (error) {
                attempt(() => {
                    throw error;
                });
            }
            return kept;
        },
    };
}
