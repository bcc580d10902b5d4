import { expect, test } from "vitest";
import { dialects, type DialectId } from "../grammars/dialects.ts";
import type { CatalogQuery } from "./catalogQuery.ts";
import { mssqlBulkTableQueries, mssqlQueries, perTableQuery } from "./mssqlQueries.ts";
import { mysqlQueries, mysqlTableIndexesSql } from "./mysqlQueries.ts";
import { oracleQueries, oracleTableIndexesSql } from "./oracleQueries.ts";
import { pgsqlQueries, pgsqlTableIndexesSql } from "./pgsqlQueries.ts";

const textsOf = (queries: Record<string, CatalogQuery>): string[] => Object.values(queries).map(({ text }) => text);

const sets: Partial<Record<DialectId, string[]>> = {
    mysql: [...textsOf(mysqlQueries), mysqlTableIndexesSql],
    tsql: [mssqlQueries, mssqlBulkTableQueries, perTableQuery].flatMap(textsOf),
    plsql: [...textsOf(oracleQueries), oracleTableIndexesSql],
    plpgsql: [...textsOf(pgsqlQueries), pgsqlTableIndexesSql],
};

test.each(Object.entries(sets))("the catalog queries show no mark in our own editor: %s", async (dialect, texts) => {
    const { parse } = await dialects[dialect as DialectId]();
    const marks = texts.flatMap((text) =>
        parse(`${text};`).errors.map(({ line, message }) => `${message} in ${text.split("\n")[line - 1]}`),
    );
    expect(marks).toEqual([]);
});
