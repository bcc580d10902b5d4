import type { EngineId } from "../../language/engines.ts";
import { pathInSql } from "../../language/sqlNames.ts";
import { switchedOff } from "../ddl/mssqlTableDdl.ts";
import { partComment } from "../ddl/pgsqlTableDdl.ts";
import { tableDdl } from "../ddl/tableDdls.ts";
import type { ForeignKey, Index, Table } from "../metaInfo/schemaModel.ts";
import { isTable, type ChangeScope } from "./changeScope.ts";
import type { Sameness } from "./sameness.ts";

export interface ForeignKeyMoves {
    table: Table;
    /** Foreign keys to drop before anything else. */
    dropped: ForeignKey[];
    /** Foreign keys to add once everything that they refer to exists. */
    added: ForeignKey[];
    /** The table's foreign keys in the meantime, and what they become. Some only get a new name. */
    before: ForeignKey[];
    after: ForeignKey[];
}

export function dropForeignKey(engine: EngineId, { schema, name }: Table, key: ForeignKey): string {
    return `ALTER TABLE ${pathInSql(engine, schema, name)} DROP ${engine === "mysql" ? "FOREIGN KEY" : "CONSTRAINT"} ${pathInSql(engine, key.name)}`;
}

/**
 * MySQL replaces an index that it created for these columns with one of another name, unless the same statement creates the index again.
 */
function keptIndex({ name, columns }: ForeignKey, indexes: readonly Index[]): string {
    const own = indexes.find(
        ({ role, parts }) =>
            role === "index"
            && parts.length === columns.length
            && parts.every(({ column, descending, options }, at) => column === columns[at] && !descending && !options.length),
    );
    return own && own.name !== name ? `DROP INDEX ${pathInSql("mysql", own.name)}, ADD ${tableDdl.mysql.key(own)}, ` : "";
}

/** `indexes` are the table's indexes before the script. */
export function addForeignKey(engine: EngineId, table: Table, key: ForeignKey, indexes: readonly Index[] = []): string[] {
    const first = engine === "mysql" ? keptIndex(key, indexes) : engine === "mssql" && "not trusted" in key.options ? "WITH NOCHECK " : "";
    return [
        `ALTER TABLE ${pathInSql(engine, table.schema, table.name)} ${first}ADD ${tableDdl[engine].foreignKey(key)}`,
        ...(engine === "mssql" ? switchedOff(table, key) : []),
        ...(engine === "pgsql" ? partComment(table, key) : []),
    ];
}

const withoutComment = ({ options: { comment: _comment, ...options }, ...key }: ForeignKey): ForeignKey => ({ ...key, options });

const columnsOf = (columns: readonly string[]): string => columns.toSorted().join();

/** Finds the foreign keys that must be dropped: those that differ, and those that use columns or keys that change. */
export function foreignKeyMoves({ have, gone, altered }: ChangeScope, { keyOf, pairParts }: Sameness): ForeignKeyMoves[] {
    const targetOf = (table: Table, { targetSchema, targetTable }: ForeignKey): string =>
        keyOf({ ...table, schema: targetSchema, name: targetTable });

    function isMoved(key: string, table: Table, foreignKey: ForeignKey): boolean {
        const other = altered.get(targetOf(table, foreignKey));
        const servedBy = other?.from.indexes.filter(
            ({ parts }) =>
                columnsOf(parts.filter(({ options }) => !("include" in options)).map(({ column }) => column))
                === columnsOf(foreignKey.targetColumns),
        );
        return (
            (servedBy?.some((index) => !other!.to.indexes.includes(index)) ?? false)
            || foreignKey.columns.some((column) => altered.get(key)?.moved.includes(column))
            || foreignKey.targetColumns.some((column) => other?.moved.includes(column))
        );
    }

    return [...have].flatMap(([key, table]): ForeignKeyMoves[] => {
        if (!isTable(table)) {
            return [];
        }
        if (gone.has(key)) {
            // Tables that are dropped together may refer to each other.
            const dropped = table.foreignKeys.filter((other) => targetOf(table, other) !== key && gone.has(targetOf(table, other)));
            return [{ table, dropped, added: [], before: [], after: [] }];
        }
        const wanted = altered.get(key)?.to.foreignKeys ?? table.foreignKeys;
        const kept = wanted.filter((other) => table.foreignKeys.includes(other) && !isMoved(key, table, other));
        const fresh = wanted.filter((other) => !kept.includes(other));
        const old = table.foreignKeys.filter((other) => !kept.includes(other));
        const renamed = old.flatMap((from) => {
            const to = fresh.find(
                (other) =>
                    pairParts([{ ...from, named: false }], [other]).same.length > 0
                    || (other.name === from.name && pairParts([withoutComment(from)], [withoutComment(other)]).same.length > 0),
            );
            return to && !isMoved(key, table, from) ? [{ from, to }] : [];
        });
        return [
            {
                table,
                dropped: old.filter((other) => !renamed.some(({ from }) => from === other)),
                added: fresh.filter((other) => !renamed.some(({ to }) => to === other)),
                before: [...kept, ...renamed.map(({ from }) => from)],
                after: [...kept, ...renamed.map(({ to }) => to)],
            },
        ];
    });
}
