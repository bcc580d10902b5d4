import { isDeepStrictEqual } from "node:util";
import { nameInSql, pathInSql, quotedName } from "../../language/sqlNames.ts";
import { counted } from "../counted.ts";
import { commentText, identityText, oracleTableDdl } from "../ddl/oracleTableDdl.ts";
import { beforeMore } from "../ddl/scriptText.ts";
import { enclosed, isKey, namesInSql } from "../ddl/tableDdl.ts";
import type { Check, ForeignKey, Index } from "../metaInfo/schemaModel.ts";
import { alterSteps, markNeededKeys } from "./alterSteps.ts";
import { mentions } from "./columnsInSql.ts";
import type { DesignStep } from "./designTypes.ts";
import { changedOptions, missingValues } from "./planSentences.ts";
import type { PlanServer } from "./planServer.ts";
import {
    computedFromDropped,
    computesFrom,
    leftParts,
    withColumnsMadeAnew,
    withPartsMadeAnew,
    type ColumnChange,
    type TableChanges,
} from "./tableChanges.ts";
import { keepsRows, typeChangeLoss } from "./typeChanges.ts";

const name = (text: string): string => nameInSql("oracle", text);

/** A virtual column can't become an ordinary one, nor the other way round. */
const mustBeRecreated = ({ before, after }: ColumnChange): boolean =>
    (before.value.from === "expression") !== (after.value.from === "expression");

/** Whether the server refuses to change the type of a column because of this index. A descending column is an expression, too. */
const isOnExpression = (part: Index | ForeignKey | Check): boolean =>
    "role" in part && !isKey(part) && part.parts.some(({ isExpression, descending }) => isExpression || descending);

/** Types that no existing column can change to or from, except from LONG. */
const isLarge = (type: string): boolean => /^(?:n?clob|blob|bfile|json|xmltype)\b|\./i.test(type);

/** The foreign keys of other tables that refer to a key. */
const referringKeys = `select c.table_name, c.constraint_name from all_constraints c where c.constraint_type = 'R'
    and c.r_owner = :1 and c.r_constraint_name = :2 and (c.owner <> :1 or c.table_name <> :3)`;

/** The index that each key uses. It may have more columns than the key, and serve others. */
const indexesOfKeys = `select c.constraint_name, c.index_name from all_constraints c where c.constraint_type in ('P', 'U')
    and c.owner = :1 and c.table_name = :2`;

/** The server stores NOT NULL as a check. Its text can't be part of a condition. */
const ownChecks = `select c.search_condition from all_constraints c where c.constraint_type = 'C' and c.status = 'ENABLED'
    and c.owner = :1 and c.table_name = :2`;

/** Unique values can only be checked within a partition if the key has all of these. */
const partitionColumns = ["all_part_key_columns", "all_subpart_key_columns"]
    .map((view) => `select k.column_name from ${view} k where k.owner = :1 and k.name = :2 and k.object_type = 'TABLE'`)
    .join(" union all ");

const isPrimary = ({ role }: Index): boolean => role === "primary key";

/** The columns, by their old names, that will allow NULL because only a dropped primary key forbids it. */
async function freedColumns({ before, after, indexes }: TableChanges, { ask }: PlanServer): Promise<string[]> {
    if (!indexes.dropped.some(isPrimary)) {
        return [];
    }
    const checks = new Set((await ask({ text: ownChecks, parameters: [before.schema, before.name] })).map(([text]) => text));
    const kept = new Set(
        after.indexes.find(isPrimary)?.parts.map(({ column }) => after.columns.find(({ name: own }) => own === column)?.was),
    );
    const columns = before.indexes.find(isPrimary)?.parts.map(({ column }) => column) ?? [];
    return columns.filter((column) => !kept.has(column) && !checks.has(`${quotedName("oracle", column)} IS NOT NULL`));
}

function valueWords({ before, after }: ColumnChange): string {
    const { value } = after;
    if (isDeepStrictEqual(before.value, value)) {
        return "";
    }
    switch (value.from) {
        case "nothing":
            // A default can't be removed, only set to NULL.
            return before.value.from === "identity" ? " DROP IDENTITY" : " DEFAULT NULL";
        case "default":
            return ` DEFAULT ${beforeMore(value.expression)}`;
        case "expression":
            return ` GENERATED ALWAYS AS ${enclosed("oracle", value.expression)} VIRTUAL`;
        case "identity":
            if (before.value.from !== "identity") {
                throw new Error(`Oracle can't make an existing column (${after.was}) count up. Add a new column that does.`);
            }
            return ` ${identityText(value)}`;
    }
}

export async function oraclePlan(found: TableChanges, server: PlanServer): Promise<DesignStep[]> {
    const retyped = found.keptColumns.filter((change) => change.before.type !== change.after.type).map((change) => change.after.name);
    // Nothing may use a virtual column while its expression changes.
    const recomputed = found.keptColumns.filter(
        ({ before, after }) => after.value.from === "expression" && !isDeepStrictEqual(before.value, after.value),
    );
    const recreated = found.keptColumns.filter(mustBeRecreated).map(({ after }) => after.name);
    const changes = withColumnsMadeAnew(
        withPartsMadeAnew(
            withPartsMadeAnew(found, retyped, isOnExpression),
            recomputed.map(({ after }) => after.name),
        ),
        (change) =>
            mustBeRecreated(change) || computedFromDropped(found, change) || computesFrom("oracle", change, [...retyped, ...recreated]),
    );
    const { before, after } = changes;
    const table = { schema: before.schema, name: after.name };
    const old = pathInSql("oracle", before.schema, before.name);
    const path = pathInSql("oracle", table.schema, table.name);
    const alter = (clause: string): string => `ALTER TABLE ${path} ${clause}`;

    const dividing =
        "partitioned" in before.options ? await server.ask({ text: partitionColumns, parameters: [before.schema, before.name] }) : [];
    const dividingNow = dividing.map(([column]) => after.columns.find(({ was }) => was === column)?.name);
    /** Dropping a partition would make an index on the whole table unusable, and then its rows couldn't be changed. */
    const isLocal = (part: Index | ForeignKey | Check): boolean =>
        "role" in part
        && "partitioned" in part.options
        && "partitioned" in before.options
        && !("indextype is" in part.options)
        && (part.role === "index" || dividingNow.every((name) => part.parts.some(({ column }) => column === name)));

    const keyIndexes = changes.indexes.dropped.some(isKey)
        ? await server.ask({ text: indexesOfKeys, parameters: [before.schema, before.name] })
        : [];
    const indexOf = new Map(keyIndexes.map(([key, index]) => [key, index]));
    /**
     * After an import with Data Pump, and wherever the index is older than its key, the index would stay: it would take the name of the next
     * key, and go on refusing equal values. `before` has the names that the columns still have.
     */
    function dropConstraint(part: Index | ForeignKey | Check): string {
        const key = "role" in part ? before.indexes.find((index) => isKey(index) && index.name === part.name) : undefined;
        const names = key?.parts.map(({ column }) => column) ?? [];
        const own = indexOf.get(part.name);
        const sharesIndex =
            own !== undefined && before.indexes.some((other) => other !== key && (other.name === own || indexOf.get(other.name) === own));
        return !key || sharesIndex || "disable" in key.options
            ? alter(`DROP CONSTRAINT ${name(part.name)}`)
            : alter(`DROP ${key.role === "primary key" ? "PRIMARY KEY" : `UNIQUE (${namesInSql("oracle", names)})`} DROP INDEX`);
    }

    const freed = await freedColumns(changes, server);
    /** A CHAR column fills shorter texts up with spaces. A comparison with a VARCHAR2 then no longer finds them. */
    async function paddingLoss({ before: column, after: wanted }: ColumnChange): Promise<Pick<DesignStep, "loses">> {
        if (!/^n?varchar/i.test(column.type) || !/^n?char\b/i.test(wanted.type)) {
            return {};
        }
        const own = name(wanted.was!);
        const padded = await server
            .count(`SELECT COUNT(*) FROM ${old} WHERE CAST(${own} AS ${wanted.type}) <> ${own}`)
            .catch(() => undefined);
        return padded ? { loses: `${counted(padded, "value")} of ${wanted.was} would be filled up with spaces.` } : {};
    }

    async function changeColumn(change: ColumnChange): Promise<DesignStep[]> {
        const { before: column, after: wanted } = change;
        const was = wanted.was!;
        const isNullable = column.nullable || freed.includes(was);
        const isOtherType = column.type !== wanted.type;
        const steps: DesignStep[] = [];
        if (column.value.from === "identity" && wanted.value.from === "default") {
            steps.push({ sql: alter(`MODIFY (${name(wanted.name)} DROP IDENTITY)`), does: "change", about: was });
        }
        // Only differences are listed: the server refuses to set NOT NULL on a column that already has it.
        const words = [
            isOtherType ? ` ${wanted.type}` : "",
            valueWords(change),
            isNullable === wanted.nullable ? "" : wanted.nullable ? " NULL" : " NOT NULL",
        ].join("");
        if (words) {
            steps.push({
                sql: alter(`MODIFY (${name(wanted.name)}${words})`),
                does: "change",
                about: was,
                ...(await paddingLoss(change)),
                ...(isOtherType
                    && !keepsRows("oracle", column.type, wanted.type)
                    && (await typeChangeLoss("oracle", old, was, column.type, wanted.type, server.count))),
                ...(column.nullable && !wanted.nullable && (await missingValues("oracle", old, was, server.count))),
                ...(isOtherType
                    && (isLarge(column.type) || (isLarge(wanted.type) && !/^long\b/i.test(column.type))) && {
                        fails: `Oracle can't change ${was} from ${column.type} to ${wanted.type}. Add a new column, copy the values with UPDATE, and drop the old one.`,
                    }),
            });
        }
        if ("invisible" in column.options !== "invisible" in wanted.options) {
            const sight = "invisible" in wanted.options ? "INVISIBLE" : "VISIBLE";
            steps.push({ sql: alter(`MODIFY (${name(wanted.name)} ${sight})`), does: "change", about: was });
        }
        return steps;
    }

    const steps = await alterSteps(
        "oracle",
        changes,
        {
            ddl: oracleTableDdl,
            renameTable: (_, to) => `ALTER TABLE ${old} RENAME TO ${name(to)}`,
            dropConstraint,
            dropIndex: (index) => `DROP INDEX ${pathInSql("oracle", table.schema, index.name)}`,
            renamePart: (from, part) =>
                "role" in part && !isKey(part)
                    ? `ALTER INDEX ${pathInSql("oracle", table.schema, from)} RENAME TO ${name(part.name)}`
                    : alter(`RENAME CONSTRAINT ${name(from)} TO ${name(part.name)}`),
            dropColumn: (column) => [alter(`DROP COLUMN ${name(column.name)}`)],
            renameColumn: (from, to) => alter(`RENAME COLUMN ${name(from)} TO ${name(to)}`),
            changeColumn,
            addColumn: (column) => alter(`ADD (${oracleTableDdl.column(column)})`),
            writesRows: ({ value }) => value.from === "identity",
            addConstraint: (text, part) => [alter(`ADD ${text}${isLocal(part) ? " USING INDEX LOCAL" : ""}`)],
            createIndex: (index) => [`${oracleTableDdl.createIndex(table, index)}${isLocal(index) ? " LOCAL" : ""}`],
            changeOptions: (was, wanted) =>
                changedOptions(was, wanted).map((word) => {
                    if (word !== "read only") {
                        throw new Error(`"${word}" can't be changed in an existing table.`);
                    }
                    return alter(word in wanted ? "READ ONLY" : "READ WRITE");
                }),
            commentTable: (_, comment) => commentText(table, undefined, comment),
            commentColumn: (column, _, comment) => commentText(table, column, comment),
            whyNot(column, does) {
                const user = leftParts(before.columns, changes.droppedColumns).find(
                    ({ value }) => value.from === "expression" && mentions("oracle", value.expression, column),
                );
                return does === "rename" && user
                    ? `Oracle can't rename ${column} while ${user.name} is computed from it. Drop that first, and create it again afterwards.`
                    : undefined;
            },
        },
        server,
    );
    await markNeededKeys(steps, changes, server, (key) => ({ text: referringKeys, parameters: [before.schema, key, before.name] }));
    return steps;
}
