/*
 * Copies a SQLite database in steps that the caller drives. Opening reads the schema and settings
 * in a short session of its own; `make` then creates the new file, attaches the original under the
 * name `original` and begins the transaction in which the later steps work until `close` commits
 * it. The steps share `target`, which is unset before `make`, so running statements, copying,
 * finishing and checking all need `make` first, while `cancel` and `close` also work without it.
 * Ordinary tables are copied by row number where they have one, and virtual tables through their
 * shadow tables.
 */
import { statSync } from "node:fs";
import { nameInSql } from "../../../language/sqlNames.ts";
import { readSqliteSchema } from "../../metaInfo/sqliteSchemaReader.ts";
import type { Table } from "../../metaInfo/schemaModel.ts";
import { openSqliteSession } from "../../query-engine-adapters/sqliteSession.ts";
import { rowNumber } from "../rowNumber.ts";
import { makeSqliteDatabase } from "../newSqliteDatabase.ts";
import { readSqliteSettings, setSqliteSettings, sqliteSettings } from "../sqliteSettings.ts";
import { countsDiffer, sideOf, sumsDiffer, type OpenCloner, type Side } from "./cloner.ts";

/** The number of rows copied at once. A cancellation can be handled in between. */
const rowsAtOnce = 50_000;

const name = (text: string): string => nameInSql("sqlite", text);

const isVirtual = ({ options }: Table): boolean => /^create\s+virtual/i.test(options.definition ?? "");

/**
 * Columns computed from an expression are left out, because SQLite rejects an insert that names a
 * generated column. The comparison in `differs` skips them too.
 */
const valuesOf = ({ columns }: Table): string[] =>
    columns.filter(({ value }) => value.from !== "expression").map((column) => name(column.name));

/**
 * One session opens both files, so that all values are copied unchanged. The copy is its main database. The original is only read, in one
 * transaction, and other programs can continue to write if it has a write-ahead log.
 */
export const openSqliteCloner: OpenCloner = async ({ source, copy }) => {
    const { file = "" } = source.connection;
    const reading = await openSqliteSession({ ...source, connection: { ...source.connection, readOnly: true } }, () => {});
    const first = sideOf(reading);
    const schema = await readSqliteSchema(first.ask);
    const settings = await readSqliteSettings(first.ask);
    await reading.close();
    let target: Side | undefined;
    const inCopy: Side["ask"] = (statement) => target!.ask(statement);

    /** A virtual table stores its rows in other tables. */
    async function shadowsOf(table: Table): Promise<string[]> {
        // Compares the start of the name with `substr` because `_` would be a wildcard in LIKE.
        // For a table `docs`, the first 5 characters must be `docs_`, as in `docs_data`.
        const found = await inCopy({
            text: "select name from pragma_table_list where schema = 'original' and type = 'shadow' and substr(name, 1, length(?1) + 1) = ?1 || '_'",
            parameters: [table.name],
        });
        return found.map(([shadow]) => String(shadow));
    }

    async function copyTable(table: Table, told: (rows: number) => Promise<void>): Promise<void> {
        const path = name(table.name);
        const number = rowNumber(table);
        // The row number is written explicitly so that a row keeps it in the copy. `differs` joins
        // both sides on it.
        const columns = [...(number === undefined ? [] : [number]), ...valuesOf(table)].join(", ");
        if (number === undefined) {
            await inCopy({ text: `insert into main.${path} (${columns}) select ${columns} from original.${path}` });
            return;
        }
        let rows = 0;
        // Each round continues after the last number copied. Rows 1 to 120000 are copied up to
        // 50000, 100000 and 120000, and a fourth round finds no maximum and ends. The first round
        // has no lower bound, since row numbers can be negative. An empty table returns without
        // calling `told`.
        for (let after: string | null = null; ;) {
            const condition: string = after === null ? "" : `where ${number} > ${after}`;
            const some = `from original.${path} ${condition} order by ${number} limit ${rowsAtOnce}`;
            const [[count, last] = []] = await inCopy({ text: `select count(*), max(n) from (select ${number} as n ${some})` });
            if (last === null || last === undefined) {
                return;
            }
            // Uses the same `some` as the query above, so the rows inserted are exactly those
            // counted, and `last` is the right place to continue.
            await inCopy({ text: `insert into main.${path} (${columns}) select ${columns} ${some}` });
            rows += Number(count);
            after = String(last);
            await told(rows);
            // Lets a cancellation be handled.
            await new Promise(setImmediate);
        }
    }

    /**
     * Whether a row of the original isn't the same in the copy. Values are compared as stored, not by a column's collation. Without row
     * numbers, SQLite needs temporary room for the complete table.
     */
    async function differs(table: Table): Promise<boolean> {
        const [path, number] = [name(table.name), rowNumber(table)];
        // The type is compared as well because SQLite treats 1 and 1.0 as equal, though one is an
        // integer and the other a real.
        const of = (side: string): string =>
            valuesOf(table)
                .map((column) => `typeof(${side}.${column}), ${side}.${column} collate binary`)
                .join(", ");
        // EXCEPT finds rows of the original that the copy lacks, but not extra ones, so `check`
        // compares the counts first. In the join, `is not` treats two nulls as equal and null and
        // 5 as different; `<>` would yield null and hide that difference.
        const others =
            number === undefined
                ? `select ${of("o")} from original.${path} o except select ${of("m")} from main.${path} m`
                : `select 1 from original.${path} o left join main.${path} m on m.${number} = o.${number} where m.${number} is null or (${of("o")}) is not (${of("m")})`;
        const [[isOther] = []] = await inCopy({ text: `select exists (${others})` });
        return isOther === "1";
    }

    return {
        schema,
        async make() {
            // The size is read first, so a missing original throws before the new file is made.
            const session = await makeSqliteDatabase(copy.name, statSync(file).size);
            // `copyRows` writes to shadow tables directly, which SQLite refuses in its defensive
            // mode.
            session.allowShadowTables();
            target = sideOf(session);
            await setSqliteSettings(inCopy, sqliteSettings.beforeTables, settings);
            await inCopy({ text: "attach ? as original", parameters: [file] });
            // Everything runs in one transaction: the original stays as it is now, and thousands of tables are created at once.
            await inCopy({ text: "begin" });
        },
        async run(statements) {
            for (const text of statements) {
                await inCopy({ text });
            }
        },
        async copyRows(table, told) {
            if (!isVirtual(table)) {
                await copyTable(table, told);
                return;
            }
            for (const shadow of await shadowsOf(table)) {
                // Creating a virtual table can already put rows in its shadow tables, as FTS5
                // does. They must go before the original's rows come in, or keys would collide.
                await inCopy({ text: `delete from main.${name(shadow)}` });
                await inCopy({ text: `insert into main.${name(shadow)} select * from original.${name(shadow)}` });
            }
        },
        async finish() {
            const [[counts] = []] = await inCopy({
                text: "select exists (select 1 from main.sqlite_schema where name = 'sqlite_sequence')",
            });
            // This table exists once a table with AUTOINCREMENT has been created. Copying rows
            // fills it with the highest number present, so its entries are replaced. If the
            // original had reached 900 but its last remaining row is 850, the copy would otherwise
            // give out 851 again instead of 901.
            if (counts === "1") {
                await inCopy({ text: "delete from main.sqlite_sequence" });
                await inCopy({
                    text: "insert into main.sqlite_sequence select * from original.sqlite_sequence where name in (select name from main.sqlite_schema)",
                });
            }
            await setSqliteSettings(inCopy, sqliteSettings.afterTables, settings);
            return [];
        },
        // SQLite has no users or rights, so there is nothing to grant and no message to return.
        grant: () => Promise.resolve([]),
        async check(table, withRows) {
            const path = name(table.name);
            const [[rows, originals] = []] = await inCopy({
                text: `select (select count(*) from main.${path}), ${withRows ? `(select count(*) from original.${path})` : "null"}`,
            });
            const check = { rows: Number(rows) };
            if (!withRows) {
                return check;
            }
            if (rows !== originals) {
                return { ...check, difference: countsDiffer(originals) };
            }
            // For a virtual table, equal counts are enough; its values aren't compared.
            const isOther = !isVirtual(table) && (await differs(table));
            return { ...check, ...(isOther && { difference: sumsDiffer }) };
        },
        cancel() {
            target?.session.cancel();
        },
        async close() {
            // A commit without an open transaction is an error in SQLite and would keep the
            // session from being closed, for instance after `make` failed before its `begin`.
            if (target?.session.transaction() === "open") {
                await inCopy({ text: "commit" });
            }
            await target?.session.close();
        },
    };
};
