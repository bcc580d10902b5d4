import { encodeApart, liesApart, shownText } from "../result-cache/sqliteTypeEncoding.ts";
import type { BackendSession } from "../sessions/backendSession.ts";
import type { Cell } from "../sessions/engineSession.ts";
import type { TableQueries } from "./pageQuery.ts";
import type { TableQuery } from "./queryBuilder/tableQuery.ts";
import type { PageEnd, TablePage, TableShape } from "./requests.ts";

/** A row as the window shows it: long values are cut, and told by their column and whole length. */
export function shownRow(row: readonly Cell[]): { values: (string | null)[]; cut: [column: number, length: number][] } {
    const cut: [number, number][] = [];
    const values = row.map((value, column) => {
        if (value === null || !liesApart(value)) {
            return shownText(value);
        }
        const { shown, whole } = encodeApart(value);
        cut.push([column, whole.length]);
        return shownText(shown);
    });
    return { values, cut };
}

/** Without a key a value can't be asked for again, so all of them come whole. */
const wholeRow = (row: readonly Cell[]): ReturnType<typeof shownRow> => ({ values: row.map(shownText), cut: [] });

export async function readPage(
    session: BackendSession,
    queries: TableQueries,
    { columns, key }: TableShape,
    query: TableQuery,
    after: PageEnd | undefined,
    count: number,
    signal: AbortSignal,
): Promise<TablePage> {
    const { terms, statements } = queries.page(query, after);
    const page: TablePage = { rows: [], cut: [] };
    let last: Cell[] | undefined;
    for (const statementFor of statements) {
        const missing = count - page.rows.length;
        if (missing > 0) {
            await session.stream(
                statementFor(missing),
                (rows) => {
                    for (const row of rows) {
                        const { values, cut } = (key.length > 0 ? shownRow : wholeRow)(row.slice(0, columns.length));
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
        const storage = last.slice(columns.length).map(String);
        page.end = { values: terms.map((column) => shownText(last![column]!)), ...(storage.length > 0 && { storage }) };
    }
    return page;
}
