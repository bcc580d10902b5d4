// Sorts and filters a result: writes the row numbers, in their new order, to a separate file.
import { DatabaseSync } from "@photostructure/sqlite";
import { job } from "../processes/job.ts";
import { watchParent } from "../processes/parentWatch.ts";
import type { Filter, Order } from "../sessions/requests.ts";
import { anyOf, condition, wholeValues } from "./rowConditions.ts";
import { addSortKeys, sortKeys, type SortKind } from "./sqliteTypeEncoding.ts";
import { fromTables, patience } from "./tempSqliteCore.ts";

export interface ArrangementOrder {
    /** The result's file, and the new file to create. */
    result: string;
    arrangement: string;
    /**
     * One kind for each column, by position. Orders and filters refer to columns by these
     * positions.
     */
    kinds: SortKind[];
    order: Order[];
    filters: Filter[];
    /** Whether a column may contain any text, whatever its type. */
    holdsAnyText?: boolean;
}

/** Returns the number of rows. */
export function arrangeRows({ result, arrangement, kinds, order, filters, holdsAnyText }: ArrangementOrder): number {
    const database = new DatabaseSync(arrangement, { timeout: patience, returnArrays: true });
    addSortKeys(database);
    // With neither a journal nor syncing, a write that fails midway can't be rolled back. The
    // store deletes the file when the job fails.
    database.exec("pragma synchronous=off; pragma journal_mode=off; pragma cache_size=-64000; pragma threads=4");
    database.prepare("attach ? as result").run(result);
    const valueOf = wholeValues(database);
    const all = kinds.map((_, column) => column);
    const conditions = filters.map((filter) => {
        const found = anyOf(
            (filter.column === undefined ? all : [filter.column]).map((column) =>
                condition(valueOf(column), kinds[column]!, filter, holdsAnyText),
            ),
        );
        // Where the condition gives null, `not` would give null too and drop the row. Counting
        // null as false first lets a negated filter keep it.
        return `${filter.not ? "not " : ""}coalesce(${found}, false)`;
    });
    const where = conditions.length > 0 ? `where ${conditions.join(" and ")}` : "";
    const from = fromTables([
        ...order.map(({ column }) => column),
        ...(filters.some(({ column }) => column === undefined) ? all : filters.map(({ column }) => column!)),
    ]);
    const keys = order.map(({ column, descending }) => {
        const value = valueOf(column);
        const { exact, quick, suits } = sortKeys[kinds[column]!];
        // A single value that doesn't suit the quick key makes the whole column sort by the exact
        // one. The search stops at the first such value.
        const isOdd = database.prepare(`select 1 from ${fromTables([column])} where not (${suits(value)}) limit 1`).get() !== undefined;
        return `${isOdd ? `${exact}(${value})` : quick(value)}${descending ? " desc" : ""}`;
    });
    database.exec("create table o(place integer primary key, r)");
    // `place` counts up from 1 in the order of insertion, so this "order by" is what stores the
    // arrangement. The row number as the last key keeps equal rows in their original order and
    // makes the result repeatable.
    database.exec(`insert into o(r) select r0.rowid from ${from} ${where} order by ${[...keys, "r0.rowid"].join()}`);
    const [rows] = database.prepare("select count(*) from o").get() as [number];
    database.close();
    return rows;
}

export default job((order: ArrangementOrder) => {
    watchParent();
    return arrangeRows(order);
});
