import { nameInSql, pathInSql } from "../../language/sqlNames.ts";
import {
    columnComment,
    columnText,
    identityText,
    indexRoles,
    pgsqlTableDdl,
    sequenceText,
    storageSettings,
    tableComment,
} from "../ddl/pgsqlTableDdl.ts";
import { enclosed, isKey, optionText, textInSql } from "../ddl/tableDdl.ts";
import type { Column, ColumnValue, Index, Options } from "../metaInfo/schemaModel.ts";
import type { DesignStep } from "./designTypes.ts";
import { changedOptions, droppedColumnLoss, keepsRows, missingValues, rewriteCost, typeChangeLoss } from "./planSentences.ts";
import type { PlanServer } from "./planServer.ts";
import { withColumnsMadeAnew, type ColumnChange, type TableChanges } from "./tableChanges.ts";

const name = (text: string): string => nameInSql("pgsql", text);

/** Views whose text names a column of the table. */
const dependentViews = `select distinct a.attname, n.nspname, c.relname from pg_depend d
    join pg_rewrite r on d.classid = 'pg_rewrite'::regclass and r.oid = d.objid join pg_class c on c.oid = r.ev_class
    join pg_namespace n on n.oid = c.relnamespace join pg_attribute a on a.attrelid = d.refobjid and a.attnum = d.refobjsubid
    where d.refclassid = 'pg_class'::regclass and d.refobjid = $1::regclass and d.refobjsubid > 0 and c.oid <> d.refobjid order by 2, 3`;

/** Whether the server turns one type into the other without being told how. */
const assignable = `select $1::regtype = $2::regtype or t.typcategory = 'S' or exists (select from pg_cast c
    where c.castsource = $1::regtype and c.casttarget = t.oid and c.castcontext <> 'e') from pg_type t where t.oid = $2::regtype`;

/** What a sequence has unless told otherwise. */
const usualSequence: Record<string, string> = {
    "increment by": "increment by 1",
    minvalue: "no minvalue",
    maxvalue: "no maxvalue",
    "start with": "start with 1",
    cache: "cache 1",
    cycle: "no cycle",
};

function identityChanges(before: ColumnValue & { from: "identity" }, after: ColumnValue & { from: "identity" }): string[] {
    const gone = Object.keys(before.options).filter((word) => !(word in after.options));
    const set = Object.entries(after.options).filter(([word, value]) => before.options[word] !== value);
    return [
        ...(before.always === after.always ? [] : [`SET GENERATED ${after.always ? "ALWAYS" : "BY DEFAULT"}`]),
        ...gone.map((word) => `SET ${usualSequence[word]!.toUpperCase()}`),
        ...set.map(([word, value]) => `SET ${sequenceText({ [word]: value })}`),
    ];
}

const isVirtual = ({ value }: Column): boolean => value.from === "expression" && !value.stored;

/** Values that come from an expression can't always begin or end to do so. */
const mustBeMadeAnew =
    (version: number) =>
    ({ before, after }: ColumnChange): boolean => {
        const [old, wanted] = [before.value, after.value];
        if (wanted.from !== "expression") {
            return isVirtual(before);
        }
        const isOther = old.from !== "expression" || old.stored !== wanted.stored;
        return isOther || (old.expression !== wanted.expression && version < 17);
    };

function valueClauses({ before, after }: ColumnChange, isOtherType: boolean): { first: string[]; last: string[] } {
    const [old, wanted] = [before.value, after.value];
    const isSame = old.from === wanted.from && JSON.stringify(old) === JSON.stringify(wanted);
    const first: string[] = [];
    const last: string[] = [];
    if (old.from === "default" && (isOtherType || wanted.from !== "default")) {
        first.push("DROP DEFAULT");
    } else if (old.from === "identity" && wanted.from !== "identity") {
        first.push("DROP IDENTITY");
    } else if (old.from === "expression" && wanted.from !== "expression") {
        first.push("DROP EXPRESSION");
    }
    if (wanted.from === "default" && (isOtherType || !isSame)) {
        last.push(`SET DEFAULT ${wanted.expression}`);
    } else if (wanted.from === "identity") {
        last.push(...(old.from === "identity" ? identityChanges(old, wanted) : [`ADD ${identityText(wanted)}`]));
    } else if (wanted.from === "expression" && !isSame) {
        last.push(`SET EXPRESSION AS ${enclosed(wanted.expression)}`);
    }
    return { first, last };
}

export async function pgsqlPlan(found: TableChanges, { ask, count }: PlanServer): Promise<DesignStep[]> {
    const steps: DesignStep[] = [];
    const old = pathInSql("pgsql", found.before.schema, found.before.name);
    const path = pathInSql("pgsql", found.before.schema, found.after.name);
    const alter = (clause: string): string => `ALTER TABLE ${path} ${clause}`;
    const isAnew = found.keptColumns.some(mustBeMadeAnew(0));
    const [[version] = []] = isAnew ? await ask({ text: "select current_setting('server_version_num')::int / 10000" }) : [];
    const changes = withColumnsMadeAnew(found, mustBeMadeAnew(Number(version)));
    const { before, after, indexes, checks, foreignKeys } = changes;

    const touched = changes.droppedColumns.length > 0 || changes.keptColumns.some((change) => change.before.type !== change.after.type);
    const views = touched ? await ask({ text: dependentViews, parameters: [old] }) : [];
    const viewsOn = (column: string): { fails?: string } => {
        const names = views.filter(([of]) => of === column).map(([, schema, view]) => pathInSql("pgsql", String(schema), String(view)));
        const [first, ...more] = names;
        return first === undefined
            ? {}
            : {
                  fails: `The ${more.length > 0 ? "views" : "view"} ${names.join(", ")} ${more.length > 0 ? "use" : "uses"} ${column}. Drop ${more.length > 0 ? "them" : "it"} first, and make ${more.length > 0 ? "them" : "it"} again afterwards.`,
              };
    };

    if (before.name !== after.name) {
        steps.push({ sql: `ALTER TABLE ${old} RENAME TO ${name(after.name)}`, does: "change", about: before.name });
    }
    for (const part of [...foreignKeys.dropped, ...checks.dropped, ...indexes.dropped.filter(isKey)]) {
        steps.push({ sql: alter(`DROP CONSTRAINT ${name(part.name)}`), does: "drop", about: part.name });
    }
    for (const index of indexes.dropped.filter((index) => !isKey(index))) {
        steps.push({ sql: `DROP INDEX ${pathInSql("pgsql", before.schema, index.name)}`, does: "drop", about: index.name });
    }
    for (const { from, part } of [...foreignKeys.renamed, ...checks.renamed, ...indexes.renamed]) {
        const isIndex = "parts" in part && !isKey(part as Index);
        const sql = isIndex
            ? `ALTER INDEX ${pathInSql("pgsql", before.schema, from)} RENAME TO ${name(part.name)}`
            : alter(`RENAME CONSTRAINT ${name(from)} TO ${name(part.name)}`);
        steps.push({ sql, does: "change", about: from });
    }
    for (const column of changes.droppedColumns) {
        steps.push({
            sql: alter(`DROP COLUMN ${name(column.name)}`),
            does: "drop",
            about: column.name,
            ...viewsOn(column.name),
            ...(await droppedColumnLoss("pgsql", old, column, count)),
        });
    }
    for (const { from, to } of changes.columnNames) {
        steps.push({ sql: alter(`RENAME COLUMN ${name(from)} TO ${name(to)}`), does: "change", about: from });
    }

    for (const change of changes.keptColumns) {
        const was = change.after.was!;
        const { type, nullable, options } = change.after;
        const isOtherType = change.before.type !== type || change.before.options.collate !== options.collate;
        const { first, last } = valueClauses(change, isOtherType);
        if (change.before.value.from === "default" && change.after.value.from === "identity") {
            // Numbers have come from a sequence of the column's own, whose place the identity's takes.
            const [[sequence] = []] = await ask({ text: "select pg_get_serial_sequence($1, $2)", parameters: [old, was] });
            if (typeof sequence === "string") {
                steps.push({ sql: alter(`ALTER COLUMN ${name(change.after.name)} ${first.pop()}`), does: "change", about: was });
                steps.push({ sql: `DROP SEQUENCE ${sequence}`, does: "change", about: was });
            }
        }
        const clauses = [...first];
        const about: Partial<DesignStep> = {};
        if (isOtherType) {
            const [[isAssignable] = []] =
                change.before.type === type ? [["true"]] : await ask({ text: assignable, parameters: [change.before.type, type] });
            const using = isAssignable === "true" || isAssignable === "t" ? "" : ` USING ${name(change.after.name)}::${type}`;
            clauses.push(`TYPE ${type}${optionText(options, "collate")}${using}`);
            Object.assign(about, viewsOn(was));
            if (!keepsRows("pgsql", change.before.type, type)) {
                Object.assign(about, await typeChangeLoss("pgsql", old, was, change.before.type, type, count));
                about.costs = rewriteCost;
            }
        }
        if (change.before.nullable && !nullable) {
            clauses.push("SET NOT NULL");
            Object.assign(about, await missingValues("pgsql", old, was, count));
            about.costs ??= "All rows are read to see whether each has a value.";
        }
        clauses.push(...last);
        if (!change.before.nullable && nullable) {
            clauses.push("DROP NOT NULL");
        }
        if (change.before.options.compression !== options.compression) {
            clauses.push(`SET COMPRESSION ${options.compression ?? "default"}`);
        }
        if (clauses.length > 0) {
            const column = name(change.after.name);
            const [only, ...more] = clauses.map((clause) => `ALTER COLUMN ${column} ${clause}`);
            const sql = more.length > 0 ? `ALTER TABLE ${path}\n    ${[only, ...more].join(",\n    ")}` : alter(only!);
            steps.push({ sql, does: "change", about: was, ...about });
        }
        if (change.before.value.from !== "identity" && change.after.value.from === "identity") {
            const place = `pg_get_serial_sequence(${textInSql("pgsql", path)}, ${textInSql("pgsql", change.after.name)})`;
            steps.push({ sql: `SELECT setval(${place}, max(${name(change.after.name)})) FROM ${path}`, does: "change", about: was });
        }
    }
    for (const column of changes.addedColumns) {
        const isFilled = column.value.from !== "nothing" || column.nullable;
        const isWritten = column.value.from === "identity" || (column.value.from === "expression" && column.value.stored);
        steps.push({
            sql: alter(`ADD COLUMN ${columnText(column)}`),
            does: "add",
            about: column.name,
            ...(!isFilled && (await missingValues("pgsql", old, undefined, count, column.name))),
            ...(isWritten && { costs: rewriteCost }),
        });
    }
    for (const index of indexes.added) {
        const sql = isKey(index)
            ? alter(`ADD ${pgsqlTableDdl.key(index)}`)
            : pgsqlTableDdl.createIndex({ ...before, name: after.name }, index);
        const costs = "Nobody can change rows until the index is built.";
        steps.push({ sql, does: "add", about: index.name || index.role, costs });
        steps.push(
            ...indexRoles({ ...before, name: after.name }, index).map((sql): DesignStep => ({ sql, does: "change", about: index.name })),
        );
    }
    const reads = "All rows are read to see whether they keep to it.";
    for (const check of checks.added) {
        steps.push({ sql: alter(`ADD ${pgsqlTableDdl.check(check)}`), does: "add", about: check.name || check.expression, costs: reads });
    }
    for (const key of foreignKeys.added) {
        steps.push({ sql: alter(`ADD ${pgsqlTableDdl.foreignKey(key)}`), does: "add", about: key.name || key.targetTable, costs: reads });
    }
    steps.push(...optionSteps(before.options, after.options, alter, after.name));
    const table = { schema: before.schema, name: after.name };
    if (before.comment !== after.comment) {
        steps.push({ sql: tableComment(table, after.comment), does: "change", about: after.name });
    }
    const comments = [...changes.keptColumns, ...changes.addedColumns.map((column) => ({ before: { comment: "" }, after: column }))];
    for (const change of comments) {
        if (change.before.comment !== change.after.comment) {
            const { name: column, comment, was = column } = change.after;
            steps.push({ sql: columnComment(table, column, comment), does: "change", about: was });
        }
    }
    return steps;
}

function optionSteps(before: Options, after: Options, alter: (clause: string) => string, about: string): DesignStep[] {
    const clauses: string[] = [];
    const changed = changedOptions(before, after);
    const settings = new Set(storageSettings({ ...before, ...after }).map(([word]) => word));
    const set = changed.filter((word) => settings.has(word) && word in after);
    const reset = changed.filter((word) => settings.has(word) && !(word in after));
    if (set.length > 0) {
        clauses.push(`SET (${set.map((word) => `${word} = ${textInSql("pgsql", after[word]!)}`).join(", ")})`);
    }
    if (reset.length > 0) {
        clauses.push(`RESET (${reset.join(", ")})`);
    }
    for (const word of changed.filter((other) => !settings.has(other))) {
        if (word === "unlogged") {
            clauses.push(word in after ? "SET UNLOGGED" : "SET LOGGED");
        } else if (word.endsWith("row level security")) {
            const isForced = word.startsWith("force");
            clauses.push(
                word in after
                    ? `${isForced ? "" : "ENABLE "}${word.toUpperCase()}`
                    : `${isForced ? "NO " : "DISABLE "}${word.toUpperCase()}`,
            );
        } else {
            throw new Error(`"${word}" can't be changed in a table that is there.`);
        }
    }
    return clauses.map((clause) => ({ sql: alter(clause), does: "change", about }));
}
