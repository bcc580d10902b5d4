/*
 * Looks up rows of one table by their keys, in lots of up to 50. `readBack` splits the keys,
 * `read` asks for each lot with one SELECT, and `statement` collects the values that the engine
 * takes as parameters. Rows are matched to keys by their names and not by position, because the
 * server may return them in any order.
 */
import { nameInSql } from "../../language/sqlNames.ts";
import { shownText } from "../result-cache/sqliteTypeEncoding.ts";
import type { BackendSession } from "../sessions/backendSession.ts";
import type { Cell, Statement } from "../sessions/engineSession.ts";
import { keyCondition, type ChangedTable, type WriteValue } from "./changeGenerator/changeUtils.ts";
import { explorerProviders } from "./explorerProviders.ts";
import type { Saved } from "./requests.ts";
import { ShownColumns } from "./shownColumns.ts";

/** How many rows are looked up at once. */
const rowsAtOnce = 50;

export type Key = readonly (string | null)[];

/**
 * Keeps apart what joined texts would mix up: `[null]` and `["null"]` get different names, and so
 * do `["a,b"]` and `["a","b"]`.
 */
export const nameOf = (key: Key): string => JSON.stringify(key);

export function* lots<Item>(items: readonly Item[]): Generator<readonly Item[], void> {
    // 120 items come as lots of 50, 50 and 20. An empty list gives no lot, so `readBack` never
    // sends an empty condition.
    for (let at = 0; at < items.length; at += rowsAtOnce) {
        yield items.slice(at, at + rowsAtOnce);
    }
}

/** Finds the rows that are being changed by their keys. */
export class ChangedRows {
    private readonly session: BackendSession;
    private readonly table: ChangedTable;
    private readonly signal: AbortSignal;

    public constructor(session: BackendSession, table: ChangedTable, signal: AbortSignal) {
        this.session = session;
        this.table = table;
        this.signal = signal;
    }

    /** Writes a statement with its values as parameters. */
    public statement(write: (write: WriteValue) => string): Statement {
        // Shared by all calls of `write`, so parameters are numbered in the order in which the
        // text is built.
        const values = { parameters: [] };
        const text = write((column, value) => explorerProviders[this.table.engine].value(column, value, values));
        return { text, ...(values.parameters.length > 0 && values) };
    }

    /** Reads the columns in `select` for rows with these keys. The result is indexed by the names of the keys. */
    public async read(keys: readonly Key[], select: readonly string[], isLocked: boolean): Promise<Map<string, Cell[]>> {
        const { engine, path, key } = this.table;
        const { locked, uncut = (name) => name } = explorerProviders[engine];
        // The key's columns must come first, because each row is cut at `key.length` below.
        const names = key.map(({ name }) => uncut(nameInSql(engine, name)));
        const statement = this.statement((write) => {
            const where = keys.map((values) => `(${keyCondition(this.table, values, write)})`).join(" OR ");
            const parts = { select: [...names, ...select].join(", "), from: path, where };
            return isLocked ? locked(parts) : `SELECT ${parts.select} FROM ${parts.from} WHERE ${where}`;
        });
        const rows = await this.session.rows(statement, { signal: this.signal });
        // Cells become shown texts before they are named. A number 5 would otherwise give `[5]`,
        // while the requested key gives `["5"]`.
        return new Map(rows.map((row) => [nameOf(row.slice(0, key.length).map(shownText)), row.slice(key.length)]));
    }

    /** Reads rows in the form in which the window shows them. Missing rows are left out. */
    public async readBack(keys: ReadonlyMap<string, Key>, isLocked = false): Promise<Saved["rows"]> {
        const saved: Saved["rows"] = [];
        const shownColumns = new ShownColumns(this.table.engine, this.table.columns, this.table.key);
        for (const lot of lots([...keys])) {
            const rows = await this.read(
                lot.map(([, key]) => key),
                shownColumns.select,
                isLocked,
            );
            // Keeps the order of the request. `name` is the caller's own and may differ from the
            // key's name.
            for (const [name, key] of lot) {
                const row = rows.get(nameOf(key));
                if (row) {
                    saved.push({ name, ...shownColumns.read(row) });
                }
            }
        }
        return saved;
    }
}
