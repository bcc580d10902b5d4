// Searches all columns of a result for a text.
import { DatabaseSync } from "@photostructure/sqlite";
import { job } from "../processes/job.ts";
import { watchParent } from "../processes/parentWatch.ts";
import type { FoundRow } from "../sessions/requests.ts";
import { anyOf, condition, wholeValues } from "./rowConditions.ts";
import { addSortKeys, type SortKind } from "./sqliteTypeEncoding.ts";
import { fromTables, patience } from "./tempSqliteCore.ts";

export interface SearchOrder {
    /** The result's file, and the file of its arrangement. */
    result: string;
    /**
     * Without it, places are the rowids of `r0`. With it, they are the places in the table `o` of
     * that file.
     */
    arrangement?: string;
    /**
     * One entry per column, in column order; its length decides how many columns are searched.
     */
    kinds: SortKind[];
    text: string;
    /** The first row to search, counted from 0. */
    from: number;
    backwards: boolean;
}

/**
 * Returns the nearest row with a match, counted from 0 like `from`, and the columns that match in
 * it, or null. The row at `from` is searched too, so continuing after a match needs the place next
 * to it.
 */
export function findRow({ result, arrangement, kinds, text, from, backwards }: SearchOrder): FoundRow | null {
    const database = new DatabaseSync(":memory:", { timeout: patience, returnArrays: true });
    try {
        // The conditions call functions such as `text_fold`, so these must exist before a
        // statement is prepared.
        addSortKeys(database);
        database.prepare("attach ? as result").run(result);
        const valueOf = wholeValues(database);
        const columns = [...kinds.keys()];
        const conditions = columns.map((column) => condition(valueOf(column), kinds[column]!, { is: "contained", value: text }));
        const [beyond, order] = backwards ? ["<=", "desc"] : [">=", "asc"];
        const isArranged = arrangement !== undefined;
        if (isArranged) {
            database.prepare("attach ? as arrangement").run(arrangement);
        }
        const place = isArranged ? "o.place" : "r0.rowid";
        // SQLite doesn't reorder the tables of a cross join, so `o` stays the outer loop and `r0`
        // is looked up by its rowid.
        const rows = `${isArranged ? "arrangement.o cross join " : ""}${fromTables(columns)}`;
        const isRow = isArranged ? "r0.rowid = o.r and" : "";
        const found = database
            .prepare(
                `select ${place}, r0.rowid from ${rows} where ${isRow} ${place} ${beyond} ? and ${anyOf(conditions)} order by ${place} ${order} limit 1`,
            )
            .get(from + 1) as [place: number, row: number] | undefined;
        if (!found) {
            return null;
        }
        const [at, row] = found;
        // The joined conditions only tell that some column matches, so each one is tested again on
        // the row found.
        const holds = (column: number): boolean =>
            database.prepare(`select 1 from ${fromTables([column])} where r0.rowid = ? and ${conditions[column]}`).get(row) !== undefined;
        // Places start at 1: with `from` 4, the search starts at place 5, which is returned as row
        // 4.
        return { row: at - 1, columns: columns.filter(holds) };
    } finally {
        database.close();
    }
}

export default job((order: SearchOrder) => {
    watchParent();
    return findRow(order);
});
