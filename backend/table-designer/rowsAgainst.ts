/*
 * Predicts whether the existing rows would stop a new key, index, foreign key or check, by
 * counting offending rows before the save. The kind of part is told by its properties: `role`
 * marks an index or key, `expression` a check, and what remains is a foreign key. Because the
 * queries run against the table as it still is, they need its old name and the old names of its
 * columns. An empty result means that no offending row was counted, or that the part can't be
 * judged this way.
 */
import { isDeepStrictEqual } from "node:util";
import type { EngineId } from "../../language/engines.ts";
import { nameInSql, pathInSql } from "../../language/sqlNames.ts";
import { counted } from "../counted.ts";
import type { Check, ForeignKey, Index } from "../metaInfo/schemaModel.ts";
import { mentions, renamedIn } from "./columnsInSql.ts";
import type { DesignColumn, DesignStep } from "./designTypes.ts";
import type { PlanServer } from "./planServer.ts";
import type { TableChanges } from "./tableChanges.ts";

/** Returns the columns' names before the save, or undefined if one of them is new. */
function oldNames(changes: TableChanges, columns: readonly string[]): string[] | undefined {
    // If `mail` was renamed to `email`, then `email` gives `mail`. A name that isn't in the design
    // gives undefined, just like a new column.
    const names = columns.map((column) => changes.after.columns.find(({ name }) => name === column)?.was);
    return names.every((name) => name !== undefined) ? names : undefined;
}

/** If the rows can't be counted, the server will report the problem during the save. */
async function countOrNothing(count: PlanServer["count"], query: string): Promise<number> {
    return (await count(query).catch(() => 0)) ?? 0;
}

/** Whether a new column gets the same value in all existing rows. */
const isOneValue = (engine: EngineId, { was, nullable, value }: DesignColumn): boolean =>
    was === undefined
    && ((value.from === "default" && /^(?:'|[-+]?\.?\d)/.test(value.expression))
        || (engine === "mysql" && !nullable && value.from === "nothing"));

/** Counts the rows that a new key, index, foreign key or check doesn't allow. */
export async function rowsAgainst(
    engine: EngineId,
    changes: TableChanges,
    part: Index | ForeignKey | Check,
    count: PlanServer["count"],
): Promise<Pick<DesignStep, "fails">> {
    const path = pathInSql(engine, changes.before.schema, changes.before.name);
    const name = (text: string): string => nameInSql(engine, text);
    // `includes` compares objects by identity, so a part only counts as recreated if the very same
    // object is listed as dropped.
    const dropped: readonly unknown[] = [...changes.indexes.dropped, ...changes.foreignKeys.dropped, ...changes.checks.dropped];
    if (dropped.includes(part)) {
        // The part existed before. It is only dropped and recreated because of another change.
        return {};
    }
    if ("role" in part) {
        // Included columns are merely stored with the index and don't take part in uniqueness.
        const keys = part.parts.filter(({ options }) => !("include" in options));
        if (part.role === "index" || part.role === "exclusion" || part.options.where || "disable" in part.options) {
            return {};
        }
        const designed = changes.after.columns.filter((column) => keys.some((key) => key.column === column.name));
        // If every key column is new and filled with one value, all existing rows collide: 3 rows
        // are reported, while 0 or 1 can't conflict. The old table lacks these columns, so
        // counting its rows is all that can be done.
        if (designed.length === keys.length && designed.every((column) => isOneValue(engine, column))) {
            const rows = await countOrNothing(count, `SELECT COUNT(*) FROM ${path}`);
            const what = designed.map((column) => column.name).join(" and ");
            return rows < 2 ? {} : { fails: `${counted(rows)} would get the same value for ${what}.` };
        }
        const columns = keys.some(({ isExpression }) => isExpression)
            ? undefined
            : oldNames(
                  changes,
                  keys.map(({ column }) => column),
              );
        // Without old names for all key columns, there is nothing to group by in the table as it
        // is now.
        if (!columns) {
            return {};
        }
        const names = columns.map(name);
        // SQL Server treats NULLs as equal, and Oracle also does so if another column has a value.
        const areFilled = names.map((column) => `${column} IS NOT NULL`).join(engine === "oracle" ? " OR " : " AND ");
        const filled = engine === "mssql" ? "" : ` WHERE ${areFilled}`;
        // Each group is one value that occurs more than once. The values a, a, b, b, b, c give two
        // groups, so the message speaks of 2 values, not of 5 rows.
        const groups = `SELECT 1 AS n FROM ${path}${filled} GROUP BY ${names.join(", ")} HAVING COUNT(*) > 1`;
        // Oracle doesn't accept AS before the alias of a subquery.
        const twice = await countOrNothing(count, `SELECT COUNT(*) FROM (${groups}) ${engine === "oracle" ? "" : "AS "}d`);
        const what = columns.join(" and ");
        return twice === 0
            ? {}
            : {
                  fails: `${counted(twice, "value")} of ${what} ${twice === 1 ? "occurs" : "occur"} in several rows.`,
              };
    }
    // With these options the server doesn't check the existing rows, so they can't make the
    // statement fail.
    if (["not valid", "not trusted", "not enforced", "disable", "enable novalidate"].some((word) => word in part.options)) {
        return {};
    }
    if ("expression" in part) {
        const { columns } = changes.after;
        // A check on a new column can't be tried out, because the column doesn't exist yet.
        if (columns.some(({ name: column, was }) => was === undefined && mentions(engine, part.expression, column))) {
            return {};
        }
        // Maps new names to old ones, for renamed columns only. With `email` renamed from `mail`,
        // the check `email <> ''` is counted as `mail <> ''`.
        const before = new Map(columns.flatMap(({ name: column, was = column }) => (column === was ? [] : [[column, was]])));
        // A check that gives NULL counts as satisfied in SQL. NOT NULL is NULL as well, so such
        // rows aren't counted here.
        const against = await countOrNothing(
            count,
            `SELECT COUNT(*) FROM ${path} WHERE NOT (${renamedIn(engine, part.expression, before)})`,
        );
        return against === 0 ? {} : { fails: `${counted(against)} ${against === 1 ? "doesn't" : "don't"} satisfy ${part.expression}.` };
    }
    const isSame = (other: ForeignKey): boolean =>
        other.targetTable === part.targetTable
        && isDeepStrictEqual([other.columns, other.targetColumns], [part.columns, part.targetColumns]);
    if (changes.foreignKeys.dropped.some(isSame)) {
        return {};
    }
    const columns = oldNames(changes, part.columns);
    // A table that refers to itself is named in the design by its new name. The query needs its
    // old path, and the old names of the target columns too.
    const isOwn = part.targetTable === changes.after.name && part.targetSchema === changes.after.schema;
    const targets = isOwn ? oldNames(changes, part.targetColumns) : part.targetColumns;
    // The lengths must match, because `targets[at]!` below relies on a partner for each column.
    if (!columns || !targets || targets.length !== columns.length) {
        return {};
    }
    const target = isOwn ? path : pathInSql(engine, part.targetSchema, part.targetTable);
    // A row with a NULL in one of its referring columns isn't held to the foreign key, so it is no
    // orphan.
    const filled = columns.map((column) => `o.${name(column)} IS NOT NULL`).join(" AND ");
    // Pairs the columns by position: `a, b` referring to `x, y` gives `t.x = o.a AND t.y = o.b`.
    const same = columns.map((column, at) => `t.${name(targets[at]!)} = o.${name(column)}`).join(" AND ");
    const orphans = await countOrNothing(
        count,
        `SELECT COUNT(*) FROM ${path} o WHERE ${filled} AND NOT EXISTS (SELECT 1 FROM ${target} t WHERE ${same})`,
    );
    return orphans === 0
        ? {}
        : { fails: `${counted(orphans)} ${orphans === 1 ? "refers" : "refer"} to a missing row of ${part.targetTable}.` };
}
