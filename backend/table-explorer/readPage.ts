import { shownText } from "../result-cache/sqliteTypeEncoding.ts";
import type { BackendSession } from "../sessions/backendSession.ts";
import type { Cell } from "../sessions/engineSession.ts";
import type { TableQueries } from "./pageQuery.ts";
import type { TableQuery } from "./queryBuilder/tableQuery.ts";
import type { PageEnd, TablePage, TableShape } from "./requests.ts";

export async function readPage(
    session: BackendSession,
    queries: TableQueries,
    { key }: TableShape,
    query: TableQuery,
    after: PageEnd | undefined,
    count: number,
    signal: AbortSignal,
): Promise<TablePage> {
    const { terms, columns, statements } = queries.page(query, after);
    const page: TablePage = { rows: [], cut: [] };
    let last: Cell[] | undefined;
    for (const statementFor of statements) {
        const missing = count - page.rows.length;
        if (missing > 0) {
            await session.stream(
                statementFor(missing),
                (rows) => {
                    for (const row of rows) {
                        // Without a key a value can't be asked for again, so all of them come whole.
                        const { values, cut } = key.length > 0 ? columns.read(row) : { values: row.map(shownText), cut: [] };
                        cut.forEach(([column, length]) => page.cut.push([page.rows.length, column, length]));
                        page.rows.push(values);
                        last = row;
                    }
                },
                signal,
            );
        }
    }
    if (last && page.rows.length === count) {
        const storage = last.slice(columns.select.length).map(String);
        page.end = { values: terms.map((column) => shownText(last![column]!)), ...(storage.length > 0 && { storage }) };
    }
    return page;
}
