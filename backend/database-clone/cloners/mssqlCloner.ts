import { nameInSql, pathInSql } from "../../../language/sqlNames.ts";
import { textInSql } from "../../../language/sqlTexts.ts";
import { openRowStream, type RowSource } from "../../data-compare/rowStream.ts";
import { namingOriginal } from "../namingOriginal.ts";
import { madeDatabase } from "../newDatabase.ts";
import { openSchemaFetcher } from "../schemaFetcher.ts";
import { unwrittenObjects } from "../../ddl/unwrittenObjects.ts";
import type { Column, Options, SchemaObject, Table } from "../../metaInfo/schemaModel.ts";
import { StatementError } from "../../sessions/backendSession.ts";
import type { ResultColumn } from "../../sessions/engineSession.ts";
import { openEngineSession } from "../../sessions/openEngineSession.ts";
import { valueSql } from "../../sqlValues.ts";
import { compareSides, tryEach, type OpenCloner, type Side } from "./cloner.ts";

const path = ({ schema, name }: { schema: string; name: string }): string => pathInSql("mssql", schema, name);
const text = (value: string): string => textInSql("mssql", value);

/** The limits of one batch. `length` is in UTF-16 units. */
const batch = { rows: 500, length: 500_000 };

/** By name, since Azure has other ids here than in the database. */
const databaseState =
    "SELECT snapshot_isolation_state, is_read_committed_snapshot_on, compatibility_level FROM sys.databases WHERE name = DB_NAME()";

/** Only Azure has this view. It decides what a database costs, and its default tier is an expensive one. */
const tier = `IF OBJECT_ID(N'sys.database_service_objectives') IS NOT NULL
    SELECT o.edition, o.service_objective, o.elastic_pool_name FROM sys.database_service_objectives AS o
    JOIN sys.databases AS d ON d.database_id = o.database_id WHERE d.name = DB_NAME()`;
const isAzure = "SELECT OBJECT_ID(N'sys.database_service_objectives')";

/** The next value of each sequence. Servers before 2017 don't report whether a sequence has been used at all. */
const sequences = (isUsed: string): string => `
    SELECT SCHEMA_NAME(schema_id), name, CONVERT(nvarchar(40), CONVERT(decimal(38, 0), current_value) + CONVERT(decimal(38, 0), increment))
    FROM sys.sequences WHERE ${isUsed} AND is_exhausted = 0`;

const identities = `
    SELECT OBJECT_SCHEMA_NAME(object_id), OBJECT_NAME(object_id), CONVERT(nvarchar(40), last_value),
        CONVERT(nvarchar(40), CONVERT(decimal(38, 0), last_value) + CONVERT(decimal(38, 0), increment_value))
    FROM sys.identity_columns WHERE last_value IS NOT NULL AND OBJECTPROPERTY(object_id, 'IsUserTable') = 1`;

/** The database generates these values, and never repeats them. Computed columns whose formula is hidden become ordinary ones in the copy. */
const isOwn = ({ value, type }: Column): boolean =>
    (value.from === "expression" && value.expression !== "") || /^(?:rowversion|timestamp)$/i.test(type);

/** The two columns that say from when until when a row was valid. */
const periodOf = ({ columns }: Table): Column[] =>
    ["start", "end"].flatMap((side) => columns.find(({ options }) => options["generated always as row"] === side) ?? []);

/** Types that the server's checksum ignores. */
const unsummed = /^(?:text|ntext|image|xml|geometry|geography|hierarchyid|json|vector)/i;

/**
 * Each row is a separate statement. In a combined one, the server would choose one type for all literals of a column, and round some of
 * them. Numbers are written as strings to keep all their digits, except amounts of money, which don't take strings everywhere.
 */
const literal = ({ kind, type }: ResultColumn, value: string | Uint8Array | null): string =>
    typeof value === "string" && (kind === "number" || kind === "integer") && !type.endsWith("money")
        ? text(value)
        : valueSql("mssql", { kind }, value);

/** In UTF-16 units. Notes show this much of a refused statement. */
const longestTold = 120;

/** The server's error number. */
const noSuchObject = "208";

const createsTable = (statement: string): boolean => statement.startsWith("CREATE TABLE ");

const isSetting = (statement: string): boolean => /^SET \w+ (?:ON|OFF)$/.test(statement);

/** Puts each statement together with the settings around it, which are switched off before it and on again after it. */
function withSettings(statements: readonly string[]): string[][] {
    const all: string[][] = [];
    let isOpen = false;
    for (const statement of statements) {
        const isOff = isSetting(statement) && statement.endsWith("OFF");
        if (all.length > 0 && (isOpen || (isSetting(statement) && !isOff))) {
            all.at(-1)!.push(statement);
        } else {
            all.push([statement]);
        }
        isOpen = isOff;
    }
    return all;
}

const without = (options: Options, ...words: string[]): Options =>
    Object.fromEntries(Object.entries(options).filter(([word]) => !words.includes(word)));

/** A new database has a single file group. Others, and what is stored in them, can't be named there. Tables in memory need their own. */
const inOneGroup = (object: SchemaObject): SchemaObject =>
    object.kind === "table"
        ? {
              ...object,
              options: without(object.options, "memory_optimized durability"),
              columns: object.columns.map((column) => ({ ...column, options: without(column.options, "filestream") })),
              indexes: object.indexes.map((index) => ({ ...index, options: without(index.options, "on", "partitioned by") })),
          }
        : object;

const hasGroups = (object: SchemaObject): boolean => object.kind === "table" && object.indexes.some(({ options }) => "on" in options);
const isInMemory = ({ options }: SchemaObject): boolean => "memory_optimized durability" in options;

export const openMssqlCloner: OpenCloner = async ({ source, copy }) => {
    const original = await openSchemaFetcher(source);
    const schema = { ...original.schema, objects: original.schema.objects.map(inOneGroup) };
    // In milliseconds. The structure's reader only waits for seconds when another session has locked a table, but its rows are worth minutes.
    await original.ask({ text: "SET LOCK_TIMEOUT 600000" });
    const [[snapshots, readsSnapshots, level] = []] = await original.ask({ text: databaseState });
    // Not every login may see it.
    const [[edition, objective, pool] = []] = await original.ask({ text: tier }).catch(() => []);
    // A snapshot can't contain tables in memory.
    const hasMemory = original.schema.objects.some(isInMemory);
    const hasSnapshot = snapshots === "1" && !hasMemory;
    if (hasSnapshot) {
        await original.ask({ text: "SET TRANSACTION ISOLATION LEVEL SNAPSHOT" });
        await original.ask({ text: "BEGIN TRANSACTION" });
    }
    /** Statements that the server has refused, with the reason. */
    const broken = new Map<string, string>();
    let target: Side | undefined;
    const inCopy: Side["ask"] = (statement) => target!.ask(statement);
    /** Why the copy doesn't have this table: an older server may not have one of its types, for example. */
    const whyMissing = (table: SchemaObject): string | undefined =>
        [...broken].find(([statement]) => statement.startsWith(`CREATE TABLE ${path(table)} (`))?.[1];
    /** Whether the copy has a table. */
    let hasTable = false;
    /** Tables that have received rows. */
    const filled = new Set<string>();
    /** What is still missing in the copy, as sentences. */
    const notes: string[] = [];

    /** Runs all statements, even if one fails, since the last ones reset the settings. */
    async function runAll(texts: readonly string[]): Promise<StatementError | undefined> {
        let failure: StatementError | undefined;
        for (const statement of texts) {
            await inCopy({ text: statement }).catch((error: unknown) => {
                if (!(error instanceof StatementError)) {
                    throw error;
                }
                failure ??= error;
            });
        }
        return failure;
    }

    async function countOn(): Promise<string[]> {
        const used = await original
            .ask({ text: sequences("last_used_value IS NOT NULL") })
            .catch(() => original.ask({ text: sequences("1 = 1") }));
        const counted = (await original.ask({ text: identities })) as [string, string, string, string][];
        const known = new Set(schema.objects.filter((object) => whyMissing(object) === undefined).map(path));
        return tryEach(
            [
                ...(used as [string, string, string][]).map(
                    ([owner, name, next]) => `ALTER SEQUENCE ${pathInSql("mssql", owner, name)} RESTART WITH ${next}`,
                ),
                ...counted
                    .map(([owner, name, last, next]) => ({ table: pathInSql("mssql", owner, name), last, next }))
                    .filter(({ table }) => known.has(table))
                    // If a table has never contained a row, the next row gets the given number itself, not the one after it.
                    .map(
                        ({ table, last, next }) =>
                            `DBCC CHECKIDENT (${text(table)}, RESEED, ${filled.has(table) ? last : next}) WITH NO_INFOMSGS`,
                    ),
            ],
            (statement) => inCopy({ text: statement }),
            (statement) => `A sequence or identity column doesn't continue where the original does (${statement})`,
        );
    }

    return {
        schema,
        async make() {
            const make = async (server: Side): Promise<void> => {
                const [[azure = null] = []] = await server.ask({ text: isAzure });
                const isPooled = pool && copy.server.connection.host === source.connection.host;
                const sameTier = isPooled
                    ? ` (SERVICE_OBJECTIVE = ELASTIC_POOL (NAME = ${nameInSql("mssql", String(pool))}))`
                    : objective && !pool
                      ? ` (EDITION = '${String(edition)}', SERVICE_OBJECTIVE = '${String(objective)}')`
                      : "";
                await server.ask({
                    text: `CREATE DATABASE ${nameInSql("mssql", copy.name)} COLLATE ${schema.options.collate ?? "DATABASE_DEFAULT"}${azure === null ? "" : sameTier}`,
                });
                if (azure !== null && sameTier === "") {
                    notes.push("Azure has chosen the copy's service tier, which decides what it costs. Check it there.");
                }
            };
            target = await madeDatabase(copy, make, openEngineSession);
            const settings = [
                `COMPATIBILITY_LEVEL = ${String(level)}`,
                ...(snapshots === "1" ? ["ALLOW_SNAPSHOT_ISOLATION ON"] : []),
                ...(readsSnapshots === "1" ? ["READ_COMMITTED_SNAPSHOT ON"] : []),
            ];
            notes.push(
                ...(await tryEach(
                    settings,
                    (setting) => inCopy({ text: `ALTER DATABASE ${nameInSql("mssql", copy.name)} SET ${setting}` }),
                    (setting) => `The copy doesn't have the original's setting ${setting}`,
                )),
            );
        },
        async run(statements) {
            let waiting = withSettings(statements);
            // An object may need one that comes later: not every login may see what objects need.
            for (let before = Infinity; waiting.length > 0 && waiting.length < before;) {
                before = waiting.length;
                const failed: string[][] = [];
                let needed: StatementError | undefined;
                for (const texts of waiting) {
                    const failure = await runAll(texts);
                    if (failure && statements.length === 1) {
                        throw failure;
                    }
                    const own = texts.find((text) => !isSetting(text)) ?? "";
                    if (failure) {
                        failed.push(texts);
                        broken.set(own, failure.message);
                        needed ??= createsTable(own) ? failure : undefined;
                    } else {
                        broken.delete(own);
                        hasTable ||= createsTable(own);
                    }
                }
                // Everything else can still be copied. If all tables are refused, the login or the server has a problem.
                if (needed && !hasTable && failed.length === before) {
                    throw needed;
                }
                waiting = failed;
            }
        },
        async copyRows(table, told) {
            const missing = whyMissing(table);
            if (missing !== undefined) {
                throw new StatementError({ severity: "error", text: missing, code: noSuchObject });
            }
            const hasIdentity = table.columns.some(({ value }) => value.from === "identity");
            const period = periodOf(table);
            let source: RowSource | undefined;
            let isDone = false;
            let waiting: string[] = [];
            let length = 0;
            let rows = 0;
            const write = async (): Promise<void> => {
                await inCopy({ text: `SET NOCOUNT ON; ${waiting.join(" ")}` });
                rows += waiting.length;
                [waiting, length] = [[], 0];
                await told(rows);
            };
            try {
                if (hasIdentity) {
                    await inCopy({ text: `SET IDENTITY_INSERT ${path(table)} ON` });
                }
                await inCopy({ text: "BEGIN TRANSACTION" });
                // With the period, the server would write that all rows are valid only from now on. It may refuse this because of a view.
                const keepsPeriod =
                    period.length > 0
                    && (await inCopy({ text: `ALTER TABLE ${path(table)} DROP PERIOD FOR SYSTEM_TIME` }).then(
                        () => true,
                        () => false,
                    ));
                const columns = table.columns.filter((column) => !isOwn(column) && (keepsPeriod || !period.includes(column)));
                const names = columns.map(({ name }) => nameInSql("mssql", name)).join(", ");
                source = await openRowStream(original.session, `SELECT ${names} FROM ${path(table)}`);
                for (let block = await source.next(); block; block = await source.next()) {
                    for (const row of block) {
                        const values = row.map((value, at) => literal(source!.columns[at]!, value)).join(", ");
                        waiting.push(`INSERT INTO ${path(table)} (${names}) VALUES (${values});`);
                        length += values.length;
                        if (waiting.length === batch.rows || length > batch.length) {
                            await write();
                        }
                    }
                }
                if (waiting.length > 0) {
                    await write();
                }
                if (keepsPeriod) {
                    const sides = period.map(({ name }) => nameInSql("mssql", name)).join(", ");
                    await inCopy({ text: `ALTER TABLE ${path(table)} ADD PERIOD FOR SYSTEM_TIME (${sides})` });
                }
                await inCopy({ text: "COMMIT" });
                for (const { name } of period.filter(({ options }) => "hidden" in options)) {
                    // Refused if the column is still hidden.
                    await inCopy({ text: `ALTER TABLE ${path(table)} ALTER COLUMN ${nameInSql("mssql", name)} ADD HIDDEN` }).catch(
                        () => {},
                    );
                }
                if (hasIdentity) {
                    await inCopy({ text: `SET IDENTITY_INSERT ${path(table)} OFF` });
                }
                if (rows > 0) {
                    filled.add(path(table));
                }
                isDone = true;
            } finally {
                await source?.stop();
                if (!isDone) {
                    // Otherwise the rows of the next tables would belong to this transaction, which is never committed.
                    const reset = hasIdentity ? `; SET IDENTITY_INSERT ${path(table)} OFF` : "";
                    await inCopy({ text: `IF @@TRANCOUNT > 0 ROLLBACK TRANSACTION${reset}` }).catch(() => {});
                }
            }
        },
        async finish(objects) {
            return [
                ...(await namingOriginal("mssql", original.ask, objects)),
                ...notes,
                ...(hasSnapshot
                    ? []
                    : [
                          `${hasMemory ? "A snapshot can't contain tables in memory" : "The original doesn't allow snapshots"}, so rows that changed during the clone may not match each other.`,
                      ]),
                ...(hasMemory ? ["The original's tables in memory are ordinary tables in the copy."] : []),
                ...(original.schema.objects.some(hasGroups)
                    ? ["The copy has a single file group, and its tables aren't partitioned."]
                    : []),
                ...Array.from(
                    broken,
                    ([text, why]) => `${why.replace(/\.$/, "")}: ${text.slice(0, longestTold)}${text.length > longestTold ? "…" : ""}`,
                ),
                ...(await countOn()),
                ...(await unwrittenObjects("mssql", original.ask)),
            ];
        },
        grant: () => Promise.resolve([]),
        async check(table: Table, withRows) {
            const missing = whyMissing(table);
            if (missing !== undefined) {
                return { rows: 0, difference: `It couldn't be created: ${missing}` };
            }
            const sums = table.columns
                .filter((column) => !isOwn(column))
                .map(({ name, type }) => (unsummed.test(type) ? `DATALENGTH(${nameInSql("mssql", name)})` : nameInSql("mssql", name)));
            const sum = withRows ? `CHECKSUM_AGG(BINARY_CHECKSUM(${sums.join(", ")}))` : "NULL";
            const question = { text: `SELECT COUNT_BIG(*), ${sum} FROM ${path(table)}` };
            if (!withRows) {
                const [[rows] = []] = await inCopy(question);
                return { rows: Number(rows) };
            }
            return compareSides(original.ask(question), inCopy(question));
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
