import { nameInSql } from "../../../language/sqlNames.ts";
import { openRowStream } from "../../data-compare/rowStream.ts";
import type { Column, Table } from "../../metaInfo/schemaModel.ts";
import { valueSql } from "../../sqlValues.ts";
import { compareSides, tryEach, type OpenCloner, type Side } from "./cloner.ts";
import { unwrittenObjects } from "../../ddl/unwrittenObjects.ts";
import { namingOriginal } from "../namingOriginal.ts";
import { isActiveEvent, pausedText } from "../pausedEvents.ts";
import { openSchemaFetcher } from "../schemaFetcher.ts";
import type { Cell, ResultColumn } from "../../sessions/engineSession.ts";
import { makeMysqlDatabase } from "../newDatabase.ts";
import { freshStatistics } from "../../mysqlQueries.ts";
import { historyColumns } from "../../metaInfo/mysqlHistory.ts";
import { mysqlRights } from "./mysqlRights.ts";

const name = (text: string): string => nameInSql("mysql", text);

/** Values are neither truncated nor converted, 0 is inserted as it is, and all of the original's dates are accepted. */
const strictly =
    "set session sql_mode = 'STRICT_ALL_TABLES,NO_AUTO_VALUE_ON_ZERO,NO_ENGINE_SUBSTITUTION,ALLOW_INVALID_DATES', foreign_key_checks = 1";

/** The limits of one statement. `length` is in UTF-16 units. */
const batch = { rows: 1000, length: 500_000 };

/** Splits a long value. Both halves of a character stay together. */
function partsOf(value: string | Uint8Array): (string | Uint8Array)[] {
    const parts: (string | Uint8Array)[] = [];
    for (let from = 0, to: number; from < value.length; from = to) {
        to = from + batch.length;
        to += typeof value === "string" && /[\udc00-\udfff]/.test(value.charAt(to)) ? 1 : 0;
        parts.push(value.slice(from, to));
    }
    return parts;
}

/** The server shows only six digits of a 32-bit float. As a double, the number has all of them. */
const exactColumn = ({ name: called, type }: Column): string =>
    /^float/i.test(type) ? `${name(called)} + 0e0 as ${name(called)}` : name(called);

/** The name of a check in a statement that creates a table. */
const checkName = /(?<=^ *)CONSTRAINT (?:`(?:[^`]|``)+`|\S+) (?=CHECK \()/gm;

const release = (version: unknown): string | undefined => /^\d+\.\d+/.exec(String(version))?.[0];

const isComputed = ({ value }: Column): boolean => value.from === "expression";

/** The checksum doesn't depend on the order of the rows. */
const sumOf = ({ columns }: Table): string => {
    const values = columns.flatMap((column) => {
        const called = name(column.name);
        // MySQL may refuse to convert shapes and vectors in any other way.
        const written = /^json/i.test(column.type)
            ? `cast(${called} as char)`
            : /point|line|polygon|geom|^vector/i.test(column.type)
              ? `hex(${called})`
              : called;
        return [`isnull(${name(column.name)})`, `coalesce(cast(${written} as binary), '')`];
    });
    return `sum(crc32(concat_ws('|', ${values.join(", ")})))`;
};

export const openMysqlCloner: OpenCloner = async ({ source, copy }) => {
    const original = await openSchemaFetcher(source);
    const { schema, lettingGo } = original;
    let target: Awaited<ReturnType<typeof makeMysqlDatabase>> | undefined;
    const inCopy: Side["ask"] = (statement) => target!.ask(statement);
    /** Whether the copy can store earlier versions of rows. Newer servers write the end of time differently from older ones. */
    let takesHistory = false;
    const historyOf = (table: Table): string[] => (takesHistory ? (historyColumns(table) ?? []) : []);
    const allRows = (table: Table): string => `${name(table.name)}${historyOf(table).length > 0 ? " for system_time all" : ""}`;

    /**
     * Returns the expressions for a row with long values. In a statement, these could be longer than the server allows, so they are put
     * together in variables first.
     */
    async function putLong(table: Table, columns: readonly ResultColumn[], row: readonly Cell[]): Promise<string[]> {
        const expressions: string[] = [];
        for (const [at, value] of row.entries()) {
            const toSql = (part: Cell): string => valueSql("mysql", columns[at]!, part);
            if (value === null || value.length <= batch.length) {
                expressions.push(toSql(value));
                continue;
            }
            const variable = `@long${at}`;
            const [first, ...others] = partsOf(value).map(toSql);
            await inCopy({ text: `set ${variable} = ${first}` });
            for (const other of others) {
                await inCopy({ text: `set ${variable} = concat(${variable}, ${other})` });
            }
            const [[isLost] = []] = await inCopy({ text: `select ${variable} is null` });
            if (isLost === "1") {
                throw new Error(
                    `A value in ${table.name} is longer than the new server allows. Increase its max_allowed_packet, or leave the table's rows out.`,
                );
            }
            expressions.push(variable);
        }
        return expressions;
    }

    /** Deleted rows have used up numbers, too. */
    async function countOn(tables: readonly string[]): Promise<string[]> {
        await original.ask({ text: freshStatistics }).catch(() => {});
        // The structure's last statement has reset the SQL mode. By default, MySQL refuses to alter tables with old dates as defaults.
        await inCopy({ text: strictly });
        const counts = await original.ask({
            text: "select table_name, auto_increment from information_schema.tables where table_schema = database() and auto_increment > 1",
        });
        const known = counts.filter(([table]) => tables.includes(String(table)));
        return tryEach(
            known.map(([table, next]) => `alter table ${name(String(table))} auto_increment = ${String(next)}`),
            (text) => inCopy({ text }),
            (text) => `A table's AUTO_INCREMENT doesn't continue where the original's does (${text})`,
        );
    }

    return {
        schema,
        async make() {
            target = await makeMysqlDatabase(copy, schema.options.collate!);
        },
        async run(statements) {
            // In MariaDB, the checks of two tables can have the same name. MySQL then names them itself.
            const isNamed = !/mariadb/i.test(schema.version) || target!.session.server.startsWith("MariaDB");
            for (const text of statements) {
                await inCopy({ text: target!.withOwn(isNamed ? text : text.replaceAll(checkName, "")) });
            }
        },
        async prepare() {
            await inCopy({ text: strictly });
            const [[version] = []] = await inCopy({ text: "select version()" });
            if (
                release(version) === release(schema.version)
                && schema.objects.some((object) => object.kind === "table" && historyColumns(object))
            ) {
                const text = "set session system_versioning_insert_history = 1";
                takesHistory = await inCopy({ text }).then(
                    () => true,
                    () => false,
                );
            }
        },
        copyRows: (table, told) =>
            lettingGo(async () => {
                const columns = table.columns.filter((column) => !isComputed(column));
                const history = historyOf(table).map(name);
                const names = [...columns.map((column) => name(column.name)), ...history].join(", ");
                const insert = `insert into ${name(table.name)} (${names}) values `;
                const asked = [...columns.map(exactColumn), ...history].join(", ");
                const rows = await openRowStream(original.session, `select ${asked} from ${allRows(table)}`);
                let waiting: string[] = [];
                let length = 0;
                let written = 0;
                /** The server inserts one batch while the next one is being read. */
                let writing = Promise.resolve();
                const write = async (): Promise<void> => {
                    const [count, text] = [waiting.length, insert + waiting.join(",")];
                    [waiting, length] = [[], 0];
                    await writing;
                    writing = (async () => {
                        await inCopy({ text });
                        written += count;
                        await told(written);
                    })();
                    // The error is handled when the promise is awaited later.
                    writing.catch(() => {});
                };
                const writeAll = async (): Promise<void> => {
                    if (waiting.length > 0) {
                        await write();
                    }
                    await writing;
                };
                try {
                    // Servers with GTIDs only accept changes to tables without transactions if each is committed by itself.
                    await inCopy({ text: "engine" in table.options ? "commit" : "start transaction" });
                    for (let block = await rows.next(); block; block = await rows.next()) {
                        for (const row of block) {
                            const isLong = row.some((value) => value !== null && value.length > batch.length);
                            if (isLong) {
                                // The variables of an earlier row may still be in use.
                                await writeAll();
                            }
                            const values = (
                                isLong
                                    ? await putLong(table, rows.columns, row)
                                    : row.map((value, at) => valueSql("mysql", rows.columns[at]!, value))
                            ).join(",");
                            waiting.push(`(${values})`);
                            length += values.length;
                            if (isLong || waiting.length === batch.rows || length > batch.length) {
                                await write();
                            }
                        }
                    }
                    await writeAll();
                    await inCopy({ text: "commit" });
                } finally {
                    await rows.stop();
                }
            }),
        async finish(objects) {
            const restarts: string[] = [];
            for (const { kind, name: sequence } of objects) {
                if (kind === "sequence") {
                    const [[next] = []] = await original.ask({ text: `select next_not_cached_value from ${name(sequence)}` });
                    restarts.push(`alter sequence ${name(sequence)} restart with ${String(next)}`);
                }
            }
            const versioned = objects.filter((object): object is Table => object.kind === "table" && historyColumns(object) !== undefined);
            return [
                ...target!.notes,
                ...objects.filter(isActiveEvent).map(pausedText),
                ...(await namingOriginal("mysql", original.ask, objects)),
                ...(await unwrittenObjects("mysql", original.ask)),
                ...(takesHistory
                    ? []
                    : versioned.map((table) => `The history of ${table.name} wasn't copied, because the new server doesn't support it.`)),
                ...(await tryEach(
                    restarts,
                    (text) => inCopy({ text }),
                    (text) => `A sequence doesn't have the same position as in the original (${text})`,
                )),
                ...(await countOn(objects.filter(({ kind }) => kind === "table").map((table) => table.name))),
            ];
        },
        grant: () => mysqlRights(original, inCopy, copy.name),
        async check(table, withRows) {
            // If the history wasn't copied, the copy has started a new one.
            const edges: string[] = takesHistory ? [] : (historyColumns(table) ?? []);
            const compared = { ...table, columns: table.columns.filter((column) => !edges.includes(column.name)) };
            const question = { text: `select count(*), ${withRows ? sumOf(compared) : "null"} from ${allRows(table)}` };
            if (!withRows) {
                const [[rows] = []] = await inCopy(question);
                return { rows: Number(rows) };
            }
            return compareSides(
                lettingGo(() => original.ask(question)),
                inCopy(question),
            );
        },
        cancel() {
            original.session.cancel();
            target?.session.cancel();
        },
        async close() {
            await Promise.allSettled([original.session.close(), target?.session.close()]);
        },
    };
};
