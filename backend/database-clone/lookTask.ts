/*
 * Surveys a database in a read-only session and reports its tables with sizes and references, the
 * objects that can't be written as SQL, and warnings. The schema is read first, because the sizes,
 * the references and the warnings all build on its objects. Sizes are read separately and joined
 * to the tables by a key of schema and name. An abort cancels whatever the session is running.
 */
import { readdir } from "node:fs/promises";
import { join, parse } from "node:path";
import type { EngineId } from "../../language/engines.ts";
import { nameInSql } from "../../language/sqlNames.ts";
import type { AskRows } from "../catalogQuery.ts";
import type { Target } from "../connections/savedConnection.ts";
import { schemaDdl } from "../ddl/schemaDdl.ts";
import { unwrittenObjects } from "../ddl/unwrittenObjects.ts";
import { askSession } from "../metaInfo/askSession.ts";
import type { Table } from "../metaInfo/schemaModel.ts";
import { freshStatistics } from "../mysqlQueries.ts";
import { schemaReaders } from "../metaInfo/schemaReaders.ts";
import { job } from "../processes/job.ts";
import { openEngineSession } from "../sessions/openEngineSession.ts";
import { namingOriginal } from "./namingOriginal.ts";
import { isActiveEvent, pausedText } from "./pausedEvents.ts";
import type { SeenDatabase, SeenTable } from "./requests.ts";

/** The catalog's estimates, without reading the tables: schema, name, rows, bytes. */
const sizeQueries: Partial<Record<EngineId, string>> = {
    pgsql: `select n.nspname, c.relname, case when c.reltuples < 0 then null else c.reltuples::bigint end, pg_table_size(c.oid)
        from pg_class c join pg_namespace n on n.oid = c.relnamespace where c.relkind = 'r' and c.oid >= 16384`,
    mssql: `SELECT s.name, t.name, (SELECT SUM(p.rows) FROM sys.partitions AS p WHERE p.object_id = t.object_id AND p.index_id < 2),
            (SELECT SUM(a.total_pages) * 8192 FROM sys.partitions AS p JOIN sys.allocation_units AS a ON a.container_id = p.partition_id
            WHERE p.object_id = t.object_id) FROM sys.tables AS t JOIN sys.schemas AS s ON s.schema_id = t.schema_id`,
    mysql: `select '', table_name, table_rows, data_length + index_length from information_schema.tables where table_schema = database()`,
};

type Sizes = Map<string, Pick<SeenTable, "rows" | "bytes">>;
/**
 * JSON keeps the two parts apart: schema `a` with table `b.c` and schema `a.b` with table `c`
 * would both become `a.b.c` if joined by a dot. Where the size query gives an empty schema, the
 * schema reader must do so too, or the lookup finds nothing.
 */
const keyOf = (schema: unknown, name: unknown): string => JSON.stringify([schema, name]);

async function readSizes(engine: EngineId, ask: AskRows, tables: readonly Table[]): Promise<Sizes> {
    if (engine === "sqlite") {
        const sizes: Sizes = new Map();
        for (const { name } of tables) {
            // SQLite's rows are counted exactly, which reads each table in turn and can take long
            // for large ones. No bytes are given.
            const [[rows] = []] = await ask({ text: `select count(*) from ${nameInSql("sqlite", name)}` });
            sizes.set(keyOf("", name), { rows: Number(rows) });
        }
        return sizes;
    }
    if (engine === "mysql") {
        // A failure is ignored, since the sizes can still be read, just perhaps less up to date.
        await ask({ text: freshStatistics }).catch(() => {});
    }
    const text = sizeQueries[engine];
    const rows = text ? await ask({ text }) : [];
    // A null is left out, because `Number(null)` would show an unknown size as 0. PostgreSQL's
    // negative `reltuples` arrives here as null, so such a table has bytes but no `rows`.
    return new Map(
        rows.map(([schema, name, count, bytes]) => [
            keyOf(schema, name),
            { ...(count !== null && { rows: Number(count) }), ...(bytes !== null && { bytes: Number(bytes) }) },
        ]),
    );
}

async function copiesBeside(file: string): Promise<string[]> {
    const { dir, name } = parse(file);
    const names = await readdir(dir).catch(() => []);
    // For `shop.db`, this finds `shop copy.db` and `shop copy 2.db`; the extension isn't compared.
    // A folder that can't be read gives an empty list.
    return names.filter((other) => other.startsWith(`${name} copy`)).map((other) => join(dir, other));
}

/** Lists everything that can be copied, so that the user can choose. */
export default job(async (target: Target, _: unknown, signal): Promise<SeenDatabase> => {
    const { engine } = target.connection;
    const session = await openEngineSession({ ...target, connection: { ...target.connection, readOnly: true } }, () => {});
    signal.addEventListener("abort", () => session.cancel());
    const ask = askSession(session);
    const { objects } = await schemaReaders[engine](ask);
    // The presence of the `foreign` key is what counts, whatever its value. Such tables are
    // missing from the sizes and the list, but stay in `objects` for the steps below.
    const tables = objects.filter((object): object is Table => object.kind === "table" && !("foreign" in object.options));
    const sizes = await readSizes(engine, ask, tables);
    const { file = "" } = target.connection;
    const unwritten = await unwrittenObjects(engine, ask);
    const naming = engine === "mysql" || engine === "mssql" ? await namingOriginal(engine, ask, objects) : [];
    await session.close();
    // A foreign key without a target schema points into the table's own schema. In `sales.orders`,
    // a key to `customers` becomes `sales.customers`, while one to `orders` itself is dropped. Two
    // keys to the same table give two entries.
    return {
        tables: tables.map(({ schema, name, foreignKeys }) => ({
            schema,
            name,
            ...sizes.get(keyOf(schema, name)),
            refersTo: foreignKeys
                .map(({ targetSchema, targetTable }) => ({ schema: targetSchema || schema, name: targetTable }))
                .filter((other) => other.schema !== schema || other.name !== name),
        })),
        missing: [...schemaDdl(engine, objects).missing, ...unwritten],
        warnings: [...objects.filter(isActiveEvent).map(pausedText), ...naming],
        ...(engine === "sqlite" && { copies: await copiesBeside(file) }),
        at: Date.now(),
    };
});
