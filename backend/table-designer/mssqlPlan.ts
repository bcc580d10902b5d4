/*
 * Turns the differences between a table's old and wanted structure into an ordered list of SQL
 * Server statements, each with what it changes and, where known, what it loses or costs.
 * `mssqlPlan` first decides which columns and parts must be dropped and made anew, then rejects
 * identity changes that the server can't make. Its inner functions write the statements, and
 * `alterSteps` calls them through an object of callbacks. While planning, they also query the
 * server, where the table still has its old name, but most of the statements they write run after
 * the renaming and use the new one. Statements for statistics are put around all the others.
 */
import { isDeepStrictEqual } from "node:util";
import { nameInSql, pathInSql } from "../../language/sqlNames.ts";
import { textInSql } from "../../language/sqlTexts.ts";
import { counted } from "../counted.ts";
import { addConstraintText, descriptionText, mssqlTableDdl, switchedOff } from "../ddl/mssqlTableDdl.ts";
import { beforeMore } from "../ddl/scriptText.ts";
import { isKey, optionText } from "../ddl/tableDdl.ts";
import { grouped } from "../metaInfo/foundObjects.ts";
import type { Column } from "../metaInfo/schemaModel.ts";
import { alterSteps, markNeededKeys } from "./alterSteps.ts";
import { mentions } from "./columnsInSql.ts";
import type { DesignStep } from "./designTypes.ts";
import { changedOptions, missingValues, rewriteCost } from "./planSentences.ts";
import type { PlanServer } from "./planServer.ts";
import { computesFrom, leftParts, withColumnsMadeAnew, withPartsMadeAnew, type ColumnChange, type TableChanges } from "./tableChanges.ts";
import { keepsRows, typeChangeLoss } from "./typeChanges.ts";

const name = (text: string): string => nameInSql("mssql", text);
const text = (value: string): string => textInSql("mssql", value);

/**
 * Finds the name of a column's default constraint. The first parameter is the quoted path of the
 * table, the second the bare column name. A column without a default gives no row.
 */
const defaultConstraint = `SELECT dc.name FROM sys.default_constraints AS dc JOIN sys.columns AS c ON c.object_id = dc.parent_object_id
    AND c.column_id = dc.parent_column_id WHERE dc.parent_object_id = OBJECT_ID(@p1) AND c.name = @p2`;

/** The foreign keys of other tables that refer to a key. */
const referringKeys = `SELECT OBJECT_NAME(f.parent_object_id), f.name FROM sys.foreign_keys AS f JOIN sys.indexes AS i
    ON i.object_id = f.referenced_object_id AND i.index_id = f.key_index_id
    WHERE f.referenced_object_id = OBJECT_ID(@p1) AND f.parent_object_id <> f.referenced_object_id AND i.name = @p2`;

/** The columns of statistics that were created by hand or by a tuning tool. Those that the server creates itself are never in the way. */
const ownStatistics = `SELECT s.name, c.name FROM sys.stats AS s JOIN sys.stats_columns AS k ON k.object_id = s.object_id AND k.stats_id = s.stats_id
    JOIN sys.columns AS c ON c.object_id = k.object_id AND c.column_id = k.column_id
    WHERE s.object_id = OBJECT_ID(@p1) AND s.user_created = 1 AND s.has_filter = 0 ORDER BY s.name, k.stats_column_id`;

/**
 * Cuts a type at its first parenthesis, so varchar(50) and varchar(100) both become varchar and
 * count as the same base type.
 */
const baseType = (type: string): string => type.replace(/\(.*/, "");

/** A computed column can't be changed, only dropped and recreated. */
const mustBeRecreated = ({ before, after }: ColumnChange): boolean =>
    [before, after].some(({ value }) => value.from === "expression")
    && !(isDeepStrictEqual(before.value, after.value) && before.nullable === after.nullable);

/** Whether there is anything for ALTER COLUMN to change. */
const isOther = ({ before, after }: ColumnChange): boolean =>
    before.type !== after.type || before.nullable !== after.nullable || before.options.collate !== after.options.collate;

/** Whether the new type only allows longer texts or bytes, which the server accepts in an index, a unique key or a check. */
const isLonger = ({ before, after }: ColumnChange): boolean =>
    /^n?var/.test(before.type)
    && keepsRows("mssql", before.type, after.type)
    && before.nullable === after.nullable
    && before.options.collate === after.options.collate;

/**
 * Throws if an existing column would start, stop or change its counting, which ALTER COLUMN can't
 * do. An identity column whose settings stay equal passes. Only kept columns are looked at, so one
 * that is dropped and added again may become an identity column.
 */
function verify({ keptColumns }: TableChanges): void {
    for (const { before, after } of keptColumns) {
        const isCounting = after.value.from === "identity";
        if ((before.value.from === "identity" || isCounting) && !isDeepStrictEqual(before.value, after.value)) {
            throw new Error(
                before.value.from === "identity"
                    ? `SQL Server can't change how ${after.was} counts. Add a new column in its place.`
                    : `SQL Server can't make an existing column (${after.was}) count up. Add a new column that does.`,
            );
        }
    }
}

/**
 * The old name is a quoted path, but the new one must be bare, because sp_rename would make any
 * brackets part of the name. An empty kind leaves out the third argument, as for a table.
 */
const rename = (from: string, to: string, kind: string): string => `EXEC sp_rename ${text(from)}, ${text(to)}${kind && `, N'${kind}'`}`;

/**
 * Returns the steps in the order in which they must run. It only asks and counts on the server and
 * changes nothing there, but throws if a wanted change is impossible.
 */
export async function mssqlPlan(found: TableChanges, server: PlanServer): Promise<DesignStep[]> {
    const { ask, count } = server;
    const changed = found.keptColumns.filter(isOther);
    const names = changed.map(({ after }) => after.name);
    // Making a column longer leaves its indexes and checks alone unless it belongs to the primary
    // key. From varchar(50) to varchar(100), an ordinary index stays, but a primary key on the
    // column is dropped and created again.
    const primaryKey = found.after.indexes.find(({ role }) => role === "primary key")?.parts.map(({ column }) => column);
    // Parts of the table that use a changed column must be dropped first, and columns that are computed from it.
    const changes = withPartsMadeAnew(
        withColumnsMadeAnew(found, (change) => mustBeRecreated(change) || computesFrom("mssql", change, names)),
        changed.flatMap((change) => (isLonger(change) && !primaryKey?.includes(change.after.name) ? [] : change.after.name)),
    );
    verify(changes);
    const { before, after } = changes;
    // The schema stays the old one, and only the name changes. `old` is for queries during
    // planning and for statements that run before the renaming, `path` for statements after it.
    // Mixing them up fails as soon as a table is renamed.
    const table = { schema: before.schema, name: after.name };
    const old = pathInSql("mssql", before.schema, before.name);
    const path = pathInSql("mssql", table.schema, table.name);
    const alter = (clause: string): string => `ALTER TABLE ${path} ${clause}`;

    /** The name of the default's constraint may have been generated by the server. */
    async function dropDefault(column: Column, was: string): Promise<string[]> {
        if (column.value.from !== "default") {
            return [];
        }
        const own = column.options["default constraint"];
        // A constraint name that is already known saves the query. If the query finds no row,
        // `made` is undefined and nothing is dropped.
        const [[made] = []] = own ? [[own]] : await ask({ text: defaultConstraint, parameters: [old, was] });
        return typeof made === "string" ? [alter(`DROP CONSTRAINT ${name(made)}`)] : [];
    }

    /** Collations have different character sets. Letters that the new one doesn't have are replaced without an error. */
    async function collationLoss({ before: column, after: wanted }: ColumnChange): Promise<Pick<DesignStep, "loses">> {
        // Only char, varchar and text depend on the collation's character set. The pattern is
        // anchored at the start, so nchar and nvarchar, which hold Unicode, don't match.
        if (column.options.collate === wanted.options.collate || !/^(?:(?:var)?char|text)\b/i.test(wanted.type)) {
            return {};
        }
        const own = `CONVERT(nvarchar(max), ${name(wanted.was!)})`;
        // Sends each value through the new character set and back. A letter that is missing there
        // returns as a question mark or a similar letter, so the result differs from the original.
        const kept = `CONVERT(nvarchar(max), CONVERT(varchar(max), ${own} COLLATE ${wanted.options.collate ?? "DATABASE_DEFAULT"}))`;
        // The binary collation makes every changed letter count, even where an ordinary collation
        // would treat both as equal. If counting fails, the step just carries no warning.
        const lost = await count(
            `SELECT COUNT(*) FROM ${old} WHERE ${kept} COLLATE Latin1_General_BIN2 <> ${own} COLLATE Latin1_General_BIN2`,
        ).catch(() => undefined);
        return lost ? { loses: `${counted(lost, "value")} of ${wanted.was} would lose letters.` } : {};
    }

    // The order matters: the default goes first, because the server refuses another base type
    // while a default constraint is attached, then the type changes, and then the default returns.
    // The statements use the column's new name, so they must run after its renaming, while the
    // queries use the old one.
    async function changeColumn(change: ColumnChange): Promise<DesignStep[]> {
        const { before: column, after: wanted } = change;
        const was = wanted.was!;
        const steps: DesignStep[] = [];
        // The default is also replaced if only the base type differs. From varchar(50) to
        // varchar(100) it stays attached, but from varchar(50) to nvarchar(50) it is dropped and
        // added again.
        const isOtherDefault =
            !isDeepStrictEqual(column.value, wanted.value)
            || column.options["default constraint"] !== wanted.options["default constraint"]
            || baseType(column.type) !== baseType(wanted.type);
        const add = (sql: string, told: Partial<DesignStep> = {}): number => steps.push({ sql, does: "change", about: was, ...told });
        if (isOtherDefault) {
            (await dropDefault(column, was)).forEach((sql) => add(sql));
        }
        if (isOther(change)) {
            const isWritten = !keepsRows("mssql", column.type, wanted.type);
            const told = {
                ...(await collationLoss(change)),
                ...(isWritten && (await typeChangeLoss("mssql", old, was, column.type, wanted.type, count))),
                ...(column.nullable && !wanted.nullable && (await missingValues("mssql", old, was, count))),
                ...(isWritten && { costs: rewriteCost }),
            };
            // ALTER COLUMN sets everything anew: without COLLATE the column would get the
            // database's collation, and without NOT NULL it could become nullable. So all three
            // are written even if only one has changed.
            const collation = optionText(wanted.options, "collate");
            add(alter(`ALTER COLUMN ${name(wanted.name)} ${wanted.type}${collation} ${wanted.nullable ? "NULL" : "NOT NULL"}`), told);
        }
        if (isOtherDefault && wanted.value.from === "default" && wanted.value.expression !== "") {
            const own = wanted.options["default constraint"];
            add(
                alter(
                    `ADD ${own ? `CONSTRAINT ${name(own)} ` : ""}DEFAULT ${beforeMore(wanted.value.expression)} FOR ${name(wanted.name)}`,
                ),
            );
        }
        // The operator `in` binds more tightly than `!==`, so this compares whether the option is
        // present before and after. Its value plays no part.
        for (const word of ["sparse", "rowguidcol", "hidden"]) {
            if (word in column.options !== word in wanted.options) {
                add(alter(`ALTER COLUMN ${name(wanted.name)} ${word in wanted.options ? "ADD" : "DROP"} ${word.toUpperCase()}`));
            }
        }
        const mask = wanted.options["masked with"];
        // The function is written as a plain literal, so `slice(1)` removes the N in front of the
        // quoted text.
        const masked = mask === undefined ? "DROP MASKED" : `ADD MASKED WITH (FUNCTION = ${text(mask).slice(1)})`;
        const changeMask = alter(`ALTER COLUMN ${name(wanted.name)} ${masked}`);
        if (column.options["masked with"] !== mask) {
            add(changeMask);
        } else if (mask !== undefined && isOther(change)) {
            // Otherwise everybody could read the values if the server has dropped the mask with the old type.
            const isMasked = `SELECT 1 FROM sys.masked_columns WHERE object_id = OBJECT_ID(${text(path)}) AND name = ${text(wanted.name)} AND is_masked = 1`;
            // The condition is evaluated when the step runs, after the type change, so a mask that
            // has survived isn't added twice.
            add(`IF NOT EXISTS (${isMasked}) ${changeMask}`);
        }
        return steps;
    }

    /** The server neither changes nor drops a column while such statistics use it, so they are created again afterwards. */
    async function aroundStatistics(): Promise<{ first: DesignStep[]; last: DesignStep[] }> {
        // These are old names, as the query for statistics runs before anything is renamed.
        // Columns that only get longer are left out, because their statistics don't hinder the
        // change.
        const hindered = [
            ...changes.droppedColumns.map((column) => column.name),
            ...changes.keptColumns.flatMap((change) => (isOther(change) && !isLonger(change) ? change.after.was! : [])),
        ];
        const rows = hindered.length > 0 ? await ask({ text: ownStatistics, parameters: [old] }) : [];
        const statistics = grouped(rows, ([own]) => String(own));
        const [first, last]: [DesignStep[], DesignStep[]] = [[], []];
        for (const [own, columns] of statistics) {
            const used = columns.map(([, column]) => String(column));
            // Translates old column names into new ones. A dropped column gives undefined, and
            // then the statistics aren't created again: for statistics on a and b, dropping b
            // leaves only the DROP STATISTICS.
            const now = used.map((column) => after.columns.find(({ was }) => was === column)?.name);
            if (used.some((column) => hindered.includes(column))) {
                // This runs before the table is renamed and so needs the old path, while CREATE
                // STATISTICS runs last and needs the new one.
                first.push({ sql: `DROP STATISTICS ${old}.${name(own)}`, does: "change", about: own });
                if (!now.includes(undefined)) {
                    const sql = `CREATE STATISTICS ${name(own)} ON ${path} (${now.map((column) => name(column!)).join(", ")})`;
                    last.push({ sql, does: "change", about: own });
                }
            }
        }
        return { first, last };
    }

    // Checks and computed columns that stay in place during the change. Those that are dropped
    // first can't block a renaming, so they are left out.
    const expressions = [
        ...leftParts(before.checks, changes.checks.dropped).map((check) => ({
            called: `the check ${check.name}`,
            expression: check.expression,
        })),
        ...leftParts(before.columns, changes.droppedColumns).flatMap(({ name: column, value }) =>
            value.from === "expression" ? [{ called: column, expression: value.expression }] : [],
        ),
    ];
    const steps = await alterSteps(
        "mssql",
        changes,
        {
            ddl: mssqlTableDdl,
            renameTable: (_, to) => rename(old, to, ""),
            dropConstraint: (part) => alter(`DROP CONSTRAINT ${name(part.name)}`),
            dropIndex: (index) => `DROP INDEX ${name(index.name)} ON ${path}`,
            // An index is addressed through its table, but primary keys, unique keys, checks and
            // foreign keys are objects of the schema. Only indexes have a role, which tells them
            // from checks and foreign keys.
            renamePart: (from, part) =>
                "role" in part && !isKey(part)
                    ? rename(`${path}.${name(from)}`, part.name, "INDEX")
                    : rename(pathInSql("mssql", table.schema, from), part.name, "OBJECT"),
            // The server refuses to drop a column that still has a default constraint, so the
            // constraint goes first.
            dropColumn: async (column) => [...(await dropDefault(column, column.name)), alter(`DROP COLUMN ${name(column.name)}`)],
            renameColumn: (from, to) => rename(`${path}.${name(from)}`, to, "COLUMN"),
            changeColumn,
            addColumn: (column) => alter(`ADD ${mssqlTableDdl.column(column)}`),
            // A nullable column without a value, or a computed one that isn't stored, needs
            // nothing written to existing rows.
            writesRows: ({ value, nullable }) => value.from === "identity" || (value.from === "expression" && value.stored) || !nullable,
            // A constraint can only be switched off once it exists, so that statement follows the
            // one that adds it.
            addConstraint: (written, part) => [addConstraintText(table, written, part), ...switchedOff(table, part)],
            createIndex: (index) => [mssqlTableDdl.createIndex(table, index), ...switchedOff(table, index)],
            changeOptions: (was, wanted) =>
                changedOptions(was, wanted).map((word) => {
                    if (word !== "data_compression") {
                        throw new Error(`"${word}" can't be changed in an existing table.`);
                    }
                    // If the option was removed, `wanted[word]` is undefined and the table is
                    // rebuilt without compression.
                    return alter(`REBUILD WITH (DATA_COMPRESSION = ${wanted[word] ?? "NONE"})`);
                }),
            commentTable: (was, comment) => descriptionText(table, undefined, was, comment),
            commentColumn: (column, was, comment) => descriptionText(table, column, was, comment),
            // Gives a reason only for renaming. With a remaining check such as price > 0, renaming
            // price is refused, and the message names that check.
            whyNot(column, does) {
                const user = does === "rename" && expressions.find(({ expression }) => mentions("mssql", expression, column));
                return user
                    ? `SQL Server can't rename ${column} while ${user.called} uses it. Drop that first, and create it again afterwards.`
                    : undefined;
            },
        },
        server,
    );
    // The query runs during planning, so it looks for the table under its old name.
    await markNeededKeys(steps, changes, server, (key) => ({ text: referringKeys, parameters: [old, key] }));
    const { first, last } = await aroundStatistics();
    return [...first, ...steps, ...last];
}
