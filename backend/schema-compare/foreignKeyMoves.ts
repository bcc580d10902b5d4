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
    /** Go before anything else does. */
    dropped: ForeignKey[];
    /** Come when all that they speak of is there. */
    added: ForeignKey[];
    /** What the table has meanwhile, and what becomes of it: some only get another name. */
    before: ForeignKey[];
    after: ForeignKey[];
}

export function dropForeignKey(engine: EngineId, { schema, name }: Table, key: ForeignKey): string {
    return `ALTER TABLE ${pathInSql(engine, schema, name)} DROP ${engine === "mysql" ? "FOREIGN KEY" : "CONSTRAINT"} ${pathInSql(engine, key.name)}`;
}

/** MySQL replaces an index that it once made for these columns by one with another name, unless the same statement makes that index. */
function keptIndex({ name, columns }: ForeignKey, indexes: readonly Index[]): string {
    const own = indexes.find(
        ({ role, parts }) =>
            role === "index"
            && parts.length === columns.length
            && parts.every(({ column, descending, options }, at) => column === columns[at] && !descending && !options.length),
    );
    return own && own.name !== name ? `DROP INDEX ${pathInSql("mysql", own.name)}, ADD ${tableDdl.mysql.key(own)}, ` : "";
}

/** `indexes` are those that the table had before the script. */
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

/** Which foreign keys must give way: those that differ, and all that speak of columns and keys that change. */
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
            // Tables that go together may point to one another.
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
