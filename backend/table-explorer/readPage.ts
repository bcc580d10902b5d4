/*
 * Runs a page's statements in turn, collects the rows they stream into one page, and takes from
 * the last row the values after which the next page continues.
 */
import { shownText } from "../result-cache/sqliteTypeEncoding.ts";
import type { Cell } from "../sessions/engineSession.ts";
import type { OpenedTable } from "./openedTable.ts";
import { TableQueries } from "./pageQuery.ts";
import type { TableQuery } from "./queryBuilder/tableQuery.ts";
import type { PageEnd, TablePage } from "./requests.ts";

export async function readPage(table: OpenedTable, query: TableQuery, after: PageEnd | undefined, count: number): Promise<TablePage> {
    const { columns, places, statements } = new TableQueries(table).page(query, after);
    const page: TablePage = { rows: [], cut: [] };
    let last: Cell[] | undefined;
    for (const statementFor of statements) {
        // With a count of 100 and 70 rows from the first statement, the second is asked for 30;
        // once the page is full, the rest are skipped.
        const missing = count - page.rows.length;
        if (missing > 0) {
            await table.session.stream(
                statementFor(missing),
                (rows) => {
                    for (const row of rows) {
                        const { values, cut } = columns.read(row);
                        // Must precede the push, while the length is still this row's index.
                        cut.forEach(([column, length]) => page.cut.push([page.rows.length, column, length]));
                        page.rows.push(values);
                        last = row;
                    }
                },
                table.signal,
            );
        }
    }
    // A short page means that the statements ran out of rows, so it gets no end.
    if (last && places > 0 && page.rows.length === count) {
        const from = columns.select.length;
        // Empty except in SQLite: with 3 selected values and 2 places, the storage classes are at
        // indexes 5 and 6.
        const storage = last.slice(from + places).map(String);
        page.end = { values: last.slice(from, from + places).map(shownText), ...(storage.length > 0 && { storage }) };
    }
    return page;
}
