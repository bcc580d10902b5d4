import { isDeepStrictEqual } from "node:util";
import { nameInSql, pathInSql } from "../../language/sqlNames.ts";
import { textInSql } from "../../language/sqlTexts.ts";
import { descriptionText, mssqlTableDdl, switchedOff } from "../ddl/mssqlTableDdl.ts";
import { isKey, optionText } from "../ddl/tableDdl.ts";
import type { Column } from "../metaInfo/schemaModel.ts";
import { alterSteps } from "./alterSteps.ts";
import { mentions } from "./columnsInSql.ts";
import type { DesignStep } from "./designTypes.ts";
import { changedOptions, missingValues, rewriteCost } from "./planSentences.ts";
import type { PlanServer } from "./planServer.ts";
import { computesFrom, withColumnsMadeAnew, withPartsMadeAnew, type ColumnChange, type TableChanges } from "./tableChanges.ts";
import { keepsRows, typeChangeLoss } from "./typeChanges.ts";

const name = (text: string): string => nameInSql("mssql", text);
const text = (value: string): string => textInSql("mssql", value);

const defaultConstraint = `SELECT dc.name FROM sys.default_constraints AS dc JOIN sys.columns AS c ON c.object_id = dc.parent_object_id
    AND c.column_id = dc.parent_column_id WHERE dc.parent_object_id = OBJECT_ID(@p1) AND c.name = @p2`;

const baseType = (type: string): string => type.replace(/\(.*/, "");

/** A computed column can only be dropped and made again. */
const mustBeMadeAnew = ({ before, after }: ColumnChange): boolean =>
    [before, after].some(({ value }) => value.from === "expression")
    && !(isDeepStrictEqual(before.value, after.value) && before.nullable === after.nullable);

/** Whether ALTER COLUMN has something to do. */
const isOther = ({ before, after }: ColumnChange): boolean =>
    before.type !== after.type || before.nullable !== after.nullable || before.options.collate !== after.options.collate;

/** Keys, indexes and checks bear no change of their columns, unless a text may only become longer. */
const isInTheWay = (change: ColumnChange): boolean => {
    const { before, after } = change;
    const isLonger = /^n?var/.test(before.type) && keepsRows("mssql", before.type, after.type) && before.nullable === after.nullable;
    return isOther(change) && !(isLonger && before.options.collate === after.options.collate);
};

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

const rename = (from: string, to: string, kind: string): string => `EXEC sp_rename ${text(from)}, ${text(to)}${kind && `, N'${kind}'`}`;

export async function mssqlPlan(found: TableChanges, server: PlanServer): Promise<DesignStep[]> {
    const { ask, count } = server;
    const inTheWay = found.keptColumns.filter(isInTheWay).map(({ after }) => after.name);
    const changes = withPartsMadeAnew(
        withColumnsMadeAnew(found, (change) => mustBeMadeAnew(change) || computesFrom("mssql", change, inTheWay)),
        inTheWay,
    );
    verify(changes);
    const { before, after } = changes;
    const table = { schema: before.schema, name: after.name };
    const old = pathInSql("mssql", before.schema, before.name);
    const path = pathInSql("mssql", table.schema, table.name);
    const alter = (clause: string): string => `ALTER TABLE ${path} ${clause}`;

    /** Its constraint may have a name that the server made up. */
    async function dropDefault(column: Column, was: string): Promise<string[]> {
        if (column.value.from !== "default") {
            return [];
        }
        const own = column.options["default constraint"];
        const [[made] = []] = own ? [[own]] : await ask({ text: defaultConstraint, parameters: [old, was] });
        return typeof made === "string" ? [alter(`DROP CONSTRAINT ${name(made)}`)] : [];
    }

    async function changeColumn(change: ColumnChange): Promise<DesignStep[]> {
        const { before: column, after: wanted } = change;
        const was = wanted.was!;
        const steps: DesignStep[] = [];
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
                ...(isWritten && (await typeChangeLoss("mssql", old, was, column.type, wanted.type, count))),
                ...(column.nullable && !wanted.nullable && (await missingValues("mssql", old, was, count))),
                ...(isWritten && { costs: rewriteCost }),
            };
            const collation = optionText(wanted.options, "collate");
            add(alter(`ALTER COLUMN ${name(wanted.name)} ${wanted.type}${collation} ${wanted.nullable ? "NULL" : "NOT NULL"}`), told);
        }
        if (isOtherDefault && wanted.value.from === "default") {
            const own = wanted.options["default constraint"];
            add(alter(`ADD ${own ? `CONSTRAINT ${name(own)} ` : ""}DEFAULT ${wanted.value.expression} FOR ${name(wanted.name)}`));
        }
        for (const word of ["sparse", "rowguidcol", "hidden"]) {
            if (word in column.options !== word in wanted.options) {
                add(alter(`ALTER COLUMN ${name(wanted.name)} ${word in wanted.options ? "ADD" : "DROP"} ${word.toUpperCase()}`));
            }
        }
        const mask = wanted.options["masked with"];
        if (column.options["masked with"] !== mask) {
            const masked = mask === undefined ? "DROP MASKED" : `ADD MASKED WITH (FUNCTION = ${text(mask).slice(1)})`;
            add(alter(`ALTER COLUMN ${name(wanted.name)} ${masked}`));
        }
        return steps;
    }

    const expressions = [
        ...before.checks.map((check) => ({ called: `the check ${check.name}`, expression: check.expression })),
        ...before.columns.flatMap(({ name: column, value }) =>
            value.from === "expression" ? [{ called: column, expression: value.expression }] : [],
        ),
    ];
    return alterSteps(
        "mssql",
        changes,
        {
            ddl: mssqlTableDdl,
            renameTable: (_, to) => rename(old, to, ""),
            dropConstraint: (part) => alter(`DROP CONSTRAINT ${name(part.name)}`),
            dropIndex: (index) => `DROP INDEX ${name(index.name)} ON ${path}`,
            renamePart: (from, part) =>
                "role" in part && !isKey(part)
                    ? rename(`${path}.${name(from)}`, part.name, "INDEX")
                    : rename(pathInSql("mssql", table.schema, from), part.name, "OBJECT"),
            dropColumn: async (column) => [...(await dropDefault(column, column.name)), alter(`DROP COLUMN ${name(column.name)}`)],
            renameColumn: (from, to) => rename(`${path}.${name(from)}`, to, "COLUMN"),
            changeColumn,
            addColumn: (column) => alter(`ADD ${mssqlTableDdl.column(column)}`),
            writesRows: ({ value, nullable }) => value.from === "identity" || (value.from === "expression" && value.stored) || !nullable,
            addConstraint: (written, part) => [alter(`ADD ${written}`), ...switchedOff(table, part)],
            createIndex: (index) => [mssqlTableDdl.createIndex(table, index), ...switchedOff(table, index)],
            changeOptions: (was, wanted) =>
                changedOptions(was, wanted).map((word) => {
                    if (word !== "data_compression") {
                        throw new Error(`"${word}" can't be changed in an existing table.`);
                    }
                    return alter(`REBUILD WITH (DATA_COMPRESSION = ${wanted[word] ?? "NONE"})`);
                }),
            commentTable: (was, comment) => descriptionText(table, undefined, was, comment),
            commentColumn: (column, was, comment) => descriptionText(table, column, was, comment),
            whyNot(column, does) {
                const user = does === "rename" && expressions.find(({ expression }) => mentions("mssql", expression, column));
                return user
                    ? `SQL Server can't rename ${column} while ${user.called} uses it. Drop that first, and create it again afterwards.`
                    : undefined;
            },
        },
        server,
    );
}
