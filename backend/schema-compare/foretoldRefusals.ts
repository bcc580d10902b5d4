// Finds statements that the server would refuse because of the existing data or its settings.
import type { EngineId } from "../../language/engines.ts";
import { pathInSql } from "../../language/sqlNames.ts";
import { textInSql } from "../../language/sqlTexts.ts";
import { counted } from "../counted.ts";
import type { ForeignKey, SchemaObject, Table } from "../metaInfo/schemaModel.ts";
import { outdatedView } from "../table-designer/columnUsers.ts";
import type { DesignStep } from "../table-designer/designTypes.ts";
import type { PlanServer } from "../table-designer/planServer.ts";
import { isOfType, isTable, type ChangeScope } from "./changeScope.ts";
import { goneValues } from "./loosenedTables.ts";

/** Every server has enough locks for fewer tables than this. */
const fewTables = 500;

/** PostgreSQL locks everything that a transaction touches, and has a limited number of locks. Returns the reason if they aren't enough. */
export async function tooManyLocks({ altered, created, gone, have }: ChangeScope, server: PlanServer): Promise<string | undefined> {
    const tables = [...created, ...[...gone, ...altered.keys()].map((key) => have.get(key)!)].filter(isTable);
    if (tables.length < fewTables) {
        return undefined;
    }
    // Each table needs a lock for itself and each index. Most also have a TOAST table with an index of its own.
    const locks = tables.reduce((sum, { indexes }) => sum + indexes.length + 3, 0);
    const text = `select current_setting('max_locks_per_transaction')::int * (current_setting('max_connections')::int + current_setting('max_prepared_transactions')::int)`;
    const [[most] = []] = await server.ask({ text });
    return locks <= Number(most)
        ? undefined
        : `The server has room for ${Number(most).toLocaleString("en")} locks, and this script takes about ${locks.toLocaleString("en")}. Tick fewer tables at a time, clone the whole database instead, or raise max_locks_per_transaction.`;
}

/** Reports views of SQL Server that stay as they are while their tables get other columns. */
export function outdatedViews({ have, altered, away, gone, changes, needsOf }: ChangeScope): string[] {
    const hasOtherColumns = (need: string): boolean => {
        const { from, to } = altered.get(need) ?? {};
        return from !== undefined && (from.columns.length !== to!.columns.length || to!.columns.some(({ was }) => was === undefined));
    };
    return [...have].flatMap(([key, object]) => {
        const stays = object.kind === "view" && !gone.has(key) && !away.has(key) && !changes.get(key)?.statements.length;
        return (stays && needsOf(object).some(hasOtherColumns) && outdatedView(object.name, object.definition)) || [];
    });
}

/** Reports rows that refer to a recreated table or column, which has no values by then. */
export async function rowsWithoutTarget(
    engine: EngineId,
    { altered, created }: ChangeScope,
    keyOf: (object: SchemaObject) => string,
    table: Table,
    { columns, targetSchema, targetTable, targetColumns }: ForeignKey,
    server: PlanServer,
): Promise<Pick<DesignStep, "fails"> | undefined> {
    const own = altered.get(keyOf(table))?.to.columns ?? [];
    const path = pathInSql(engine, table.schema, table.name);
    const given = own.find(
        ({ name, was, nullable, value }) => columns.includes(name) && was === undefined && !nullable && value.from === "nothing",
    );
    if (engine === "mysql" && given) {
        // MySQL fills a new column by itself.
        const rows = (await server.count(`SELECT COUNT(*) FROM ${path}`).catch(() => 0)) ?? 0;
        return rows === 0
            ? undefined
            : {
                  fails: `${counted(rows)} ${rows === 1 ? "gets" : "get"} an empty value or 0 for ${given.name}, which no row of ${targetTable} has.`,
              };
    }
    const target = keyOf({ ...table, schema: targetSchema, name: targetTable });
    const isNew = created.some((object) => isTable(object) && keyOf(object) === target);
    const fresh = altered.get(target)?.to.columns.filter(({ was }) => was === undefined) ?? [];
    if (!isNew && !fresh.some(({ name }) => targetColumns.includes(name))) {
        return undefined;
    }
    const filled = columns.map((column) => `${pathInSql(engine, own.find(({ name }) => name === column)?.was ?? column)} IS NOT NULL`);
    const count = (await server.count(`SELECT COUNT(*) FROM ${path} WHERE ${filled.join(" AND ")}`).catch(() => 0)) ?? 0;
    return count === 0
        ? undefined
        : { fails: `${counted(count)} ${count === 1 ? "refers" : "refer"} to rows of ${targetTable}, whose values are lost by then.` };
}

/** Reports rows with values that a PostgreSQL enum loses. */
export async function rowsWithGoneValues(
    { have, gone }: ChangeScope,
    from: SchemaObject,
    to: SchemaObject,
    server: PlanServer,
): Promise<Pick<DesignStep, "fails"> | undefined> {
    const values = goneValues(from, to).map((value) => textInSql("pgsql", value));
    const tables = values.length === 0 ? [] : [...have].flatMap(([key, object]) => (isTable(object) && !gone.has(key) ? object : []));
    for (const { schema, name, columns } of tables) {
        for (const column of columns.filter(({ type }) => isOfType(type, from))) {
            const path = pathInSql("pgsql", schema, name);
            const where = `${pathInSql("pgsql", column.name)}::text IN (${values.join(", ")})`;
            const count = (await server.count(`SELECT COUNT(*) FROM ${path} WHERE ${where}`).catch(() => 0)) ?? 0;
            if (count > 0) {
                const has = count === 1 ? "has" : "have";
                return { fails: `${counted(count)} of ${name} ${has} ${values.join(" or ")} for ${column.name}, which the type loses.` };
            }
        }
    }
    return undefined;
}
