/*
 * Runs the catalog queries through the parsers that the editor uses, grouped by dialect, and
 * expects no errors. The queries are only parsed here, so no server is needed, and wrong table or
 * column names aren't the subject.
 */
import { expect, test } from "vitest";
import { dialects, type DialectId } from "../grammars/dialects.ts";
import type { EngineId } from "../language/engines.ts";
import { serverQueries } from "../src/objectTree/serverQueries.ts";
import type { CatalogQuery } from "./catalogQuery.ts";
import { mssqlBulkTableQueries, mssqlQueries, perTableQuery, perTableWithTargets } from "./mssqlQueries.ts";
import { mysqlPerTableQuery, mysqlQueries, mysqlTableIndexesSql } from "./mysqlQueries.ts";
import { mssqlUnwritten } from "./ddl/mssqlUnwritten.ts";
import { mssqlRightsOnObjects } from "./schema-compare/mssqlGrants.ts";
import { oraclePerTableQuery, oracleQueries, oracleTableIndexesSql } from "./oracleQueries.ts";
import { pgsqlPerTableQuery, pgsqlQueries, pgsqlTableIndexesSql } from "./pgsqlQueries.ts";

const textsOf = (queries: Record<string, CatalogQuery>): string[] => Object.values(queries).map(({ text }) => text);

const treeTexts = (engine: EngineId): string[] => Object.values(serverQueries).flatMap((queries) => queries[engine] ?? []);

/**
 * The keys are grammar dialects rather than engine ids, so the queries for mssql are under tsql,
 * for example. As the record is partial, a dialect without an entry is simply not tested, and the
 * type checker doesn't report it.
 */
const sets: Partial<Record<DialectId, string[]>> = {
    mysql: [...[mysqlQueries, mysqlPerTableQuery].flatMap(textsOf), mysqlTableIndexesSql, ...treeTexts("mysql")],
    tsql: [
        mssqlRightsOnObjects.text,
        mssqlUnwritten,
        ...[mssqlQueries, mssqlBulkTableQueries, perTableQuery, perTableWithTargets].flatMap(textsOf),
        ...treeTexts("mssql"),
    ],
    plsql: [...[oracleQueries, oraclePerTableQuery].flatMap(textsOf), oracleTableIndexesSql, ...treeTexts("oracle")],
    plpgsql: [...[pgsqlQueries, pgsqlPerTableQuery].flatMap(textsOf), pgsqlTableIndexesSql, ...treeTexts("pgsql")],
};

test.each(Object.entries(sets))("the catalog queries have no errors in Pelquin's own editor: %s", async (dialect, texts) => {
    const { parse } = await dialects[dialect as DialectId]();
    // The added semicolon ends the statement without moving any line. Error lines count from 1,
    // hence the subtraction to find the text that is shown with the message.
    const marks = texts.flatMap((text) =>
        parse(`${text};`).errors.map(({ line, message }) => `${message} in ${text.split("\n")[line - 1]}`),
    );
    // Comparing whole lists makes a failure show the errors of all texts in this dialect at once.
    expect(marks).toEqual([]);
});
