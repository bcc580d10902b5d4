import { isDeepStrictEqual } from "node:util";
import { nameInSql, pathInSql, shortName } from "../../language/sqlNames.ts";
import { textInSql } from "../../language/sqlTexts.ts";
import {
    columnComment,
    columnSettings,
    countsDown,
    firstNumber,
    identityText,
    indexRoles,
    partComment,
    pgsqlTableDdl,
    sequenceText,
    storageSettings,
    tableComment,
} from "../ddl/pgsqlTableDdl.ts";
import { enclosed, isKey, optionText } from "../ddl/tableDdl.ts";
import type { Column, ColumnValue, Options } from "../metaInfo/schemaModel.ts";
import { alterSteps, type NamedPart } from "./alterSteps.ts";
import type { DesignStep } from "./designTypes.ts";
import { changedOptions, missingValues, rewriteCost } from "./planSentences.ts";
import type { PlanServer } from "./planServer.ts";
import {
    computedFromDropped,
    computesFrom,
    withColumnsMadeAnew,
    type ColumnChange,
    type PartChanges,
    type TableChanges,
} from "./tableChanges.ts";
import { keepsRows, typeChangeLoss } from "./typeChanges.ts";

const name = (text: string): string => nameInSql("pgsql", text);

/** Views whose text uses a column of the table. */
const dependentViews = `select distinct a.attname, n.nspname, c.relname from pg_depend d
    join pg_rewrite r on d.classid = 'pg_rewrite'::regclass and r.oid = d.objid join pg_class c on c.oid = r.ev_class
    join pg_namespace n on n.oid = c.relnamespace join pg_attribute a on a.attrelid = d.refobjid and a.attnum = d.refobjsubid
    where d.refclassid = 'pg_class'::regclass and d.refobjid = $1::regclass and d.refobjsubid > 0 and c.oid <> d.refobjid order by 2, 3`;

/** Whether the server converts one type to the other on assignment, and whether it does so with an explicit cast. */
const assignable = `select $1::regtype = t.oid or t.typcategory = 'S' or exists (select from pg_cast c
    where c.castsource = $1::regtype and c.casttarget = t.oid and c.castcontext <> 'e'), t.oid is not null and exists (select from pg_cast c
    where c.castsource = $1::regtype and c.casttarget = t.oid) from (select to_regtype($2) as oid) w left join pg_type t on t.oid = w.oid`;

/** From the smallest to the largest. */
const wholeNumbers = ["smallint", "integer", "bigint"];

/** The sequence that belongs to a column and has the column's type. */
const ownSequence = `select pg_get_serial_sequence($1, $2) from pg_sequence
    where seqrelid = pg_get_serial_sequence($1, $2)::regclass and seqtypid = $3::regtype`;

/** The default settings of a sequence. */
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

/** A column can't always start or stop being computed from an expression. */
const mustBeRecreated =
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
        last.push(`SET EXPRESSION AS ${enclosed("pgsql", wanted.expression)}`);
    }
    return { first, last };
}

function optionClauses(before: Options, after: Options): string[] {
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
        } else if (word === "replica identity") {
            clauses.push(`REPLICA IDENTITY ${(after[word] ?? "default").toUpperCase()}`);
        } else if (word === "of") {
            clauses.push(word in after ? `OF ${after[word]!}` : "NOT OF");
        } else if (word.endsWith("row level security")) {
            const isForced = word.startsWith("force");
            clauses.push(
                word in after
                    ? `${isForced ? "" : "ENABLE "}${word.toUpperCase()}`
                    : `${isForced ? "NO " : "DISABLE "}${word.toUpperCase()}`,
            );
        } else {
            throw new Error(`"${word}" can't be changed in an existing table.`);
        }
    }
    return clauses;
}

const settingNames = (settings = ""): string[] => settings.split(", ").flatMap((setting) => setting.split("=")[0] || []);

/** Changes how the server stores the column's values and gathers statistics about them. */
async function storageClauses({ before, after }: ColumnChange, ask: PlanServer["ask"]): Promise<string[]> {
    const [was, wanted] = [before.options, after.options];
    const changed = columnSettings({
        ...after,
        options: Object.fromEntries(Object.entries(wanted).filter(([word]) => was[word] !== wanted[word])),
    });
    const isGone = (word: string): boolean => word in was && !(word in wanted);
    if (isGone("storage")) {
        const words = "case typstorage when 'p' then 'PLAIN' when 'm' then 'MAIN' when 'e' then 'EXTERNAL' else 'EXTENDED' end";
        const [[usual] = []] = await ask({ text: `select ${words} from pg_type where oid = $1::regtype`, parameters: [after.type] });
        changed.push(`SET STORAGE ${String(usual)}`);
    }
    if (isGone("statistics")) {
        changed.push("SET STATISTICS -1");
    }
    const gone = settingNames(was.settings).filter((word) => !settingNames(wanted.settings).includes(word));
    return gone.length > 0 ? [...changed, `RESET (${gone.join(", ")})`] : changed;
}

/** Changes the type, the default and the NOT NULL constraint of a column in one statement. */
async function changeColumn(
    change: ColumnChange,
    path: string,
    old: string,
    { ask, count, isOnlyTable, keepsSequence }: PlanServer,
): Promise<DesignStep[]> {
    const was = change.after.was!;
    const { type, nullable, options, value } = change.after;
    const alter = `ALTER COLUMN ${name(change.after.name)} `;
    const steps: DesignStep[] = [];
    const isTyped = isOtherType(change) || change.before.options.collate !== options.collate;
    const { first, last } = valueClauses(change, isTyped);
    /** The sequence that has numbered the column so far. */
    let counter: string | undefined;
    let staysThere = false;
    if (change.before.value.from === "default" && value.from === "identity") {
        // The column may have its own sequence, which the identity's sequence will replace.
        const [[sequence] = []] = await ask({ text: "select pg_get_serial_sequence($1, $2)", parameters: [old, was] });
        if (typeof sequence === "string" && keepsSequence?.(sequence)) {
            counter = sequence;
            staysThere = true;
        } else if (typeof sequence === "string") {
            steps.push({ sql: `ALTER TABLE ${path} ${alter}${first.pop()}`, does: "change", about: was });
            // The old sequence gives up its name to the new one. It is kept until the new one continues from its value.
            const [, schema = "", own = ""] = /^(.*\.)?("(?:[^"]|"")+"|[^."]+)$/.exec(sequence) ?? [];
            const between = name(`${shortName(own.replace(/^"|"$/g, "").replaceAll('""', '"'))}_1`);
            steps.push({ sql: `ALTER SEQUENCE ${sequence} OWNED BY NONE`, does: "change", about: was });
            steps.push({ sql: `ALTER SEQUENCE ${sequence} RENAME TO ${between}`, does: "change", about: was });
            counter = schema + between;
        }
    }
    const clauses = [...first];
    const told: Partial<DesignStep> = {};
    if (isTyped) {
        const [[isAssignable, isCast] = []] =
            change.before.type === type ? [["true"]] : await ask({ text: assignable, parameters: [change.before.type, type] });
        // Values of user-defined types are converted by way of text.
        const using = isAssignable === "true" ? "" : ` USING ${name(change.after.name)}${isCast === "true" ? "" : "::text"}::${type}`;
        clauses.push(`TYPE ${type}${optionText(options, "collate")}${using}`);
        if (!keepsRows("pgsql", change.before.type, type)) {
            Object.assign(told, await typeChangeLoss("pgsql", old, was, change.before.type, type, count), { costs: rewriteCost });
        }
    }
    if (change.before.nullable && !nullable) {
        clauses.push("SET NOT NULL");
        Object.assign(told, await missingValues("pgsql", old, was, count));
        told.costs ??= "All rows are read to check that each has a value.";
    }
    clauses.push(...last);
    if (!change.before.nullable && nullable) {
        clauses.push("DROP NOT NULL");
    }
    if (change.before.options.compression !== options.compression) {
        clauses.push(`SET COMPRESSION ${options.compression ?? "default"}`);
    }
    clauses.push(...(await storageClauses(change, ask)));
    if (clauses.length > 0) {
        const separator = clauses.length > 1 ? "\n    " : " ";
        const sql = `ALTER TABLE ${path}${separator}${clauses.map((clause) => alter + clause).join(`,${separator}`)}`;
        steps.push({ sql, does: "change", about: was, ...told });
    }
    if (!isOnlyTable && value.from === "default" && wholeNumbers.indexOf(type) > wholeNumbers.indexOf(change.before.type)) {
        // The column's own sequence would still end at the limit of the smaller type.
        const [[sequence] = []] = await ask({ text: ownSequence, parameters: [old, was, change.before.type] });
        if (typeof sequence === "string") {
            steps.push({ sql: `ALTER SEQUENCE ${sequence} AS ${type}`, does: "change", about: was });
        }
    }
    if (change.before.value.from !== "identity" && value.from === "identity") {
        const place = `pg_get_serial_sequence(${textInSql("pgsql", path)}, ${textInSql("pgsql", change.after.name)})`;
        const first = firstNumber(value.options);
        const [last, orBeyond] = countsDown(value.options) ? ["min", "<="] : ["max", ">="];
        const number = `${last}(${name(change.after.name)})`;
        if (counter === undefined || countsDown(value.options)) {
            const sql = `SELECT setval(${place}, ${number}) FROM ${path} HAVING ${number} ${orBeyond} ${first}`;
            steps.push({ sql, does: "change", about: was });
        } else {
            const least = first === "1" ? "" : `, ${first}`;
            const from = `greatest(last_value, (SELECT ${number} FROM ${path})${least}), is_called OR EXISTS (SELECT FROM ${path})`;
            steps.push({ sql: `SELECT setval(${place}, ${from}) FROM ${counter}`, does: "change", about: was });
        }
        if (counter !== undefined && !staysThere) {
            steps.push({ sql: `DROP SEQUENCE ${counter}`, does: "change", about: was });
        }
    }
    return steps;
}

const isOtherType = ({ before, after }: ColumnChange): boolean => before.type !== after.type;

const withoutComment = <Part extends NamedPart>(part: Part): Part => {
    const { comment: _comment, ...options } = part.options;
    return { ...part, options };
};

/** If only the comment of a part differs, the part isn't rebuilt. */
function commentChanges<Part extends NamedPart>(
    parts: PartChanges<Part>,
): { parts: PartChanges<Part>; comments: { part: Part; comment: string }[] } {
    const comments: { part: Part; comment: string }[] = [];
    const kept = new Set<Part>();
    const added = parts.added.filter((part) => {
        const before = parts.dropped.find(
            (other) => !kept.has(other) && other.name === part.name && isDeepStrictEqual(withoutComment(other), withoutComment(part)),
        );
        if (before) {
            kept.add(before);
            comments.push({ part, comment: part.options.comment ?? "" });
        }
        return !before;
    });
    return { parts: { ...parts, added, dropped: parts.dropped.filter((part) => !kept.has(part)) }, comments };
}

/** A stored column keeps its values when it stops being computed, but only as long as the columns that it was computed from exist. */
function freeColumns(found: TableChanges): { changes: TableChanges; steps: DesignStep[] } {
    const { before: table, keptColumns } = found;
    const freed = keptColumns.filter(
        (change) => !isVirtual(change.before) && change.after.value.from !== "expression" && computedFromDropped(found, change),
    );
    const asFreed = (change: ColumnChange): ColumnChange =>
        freed.includes(change) ? { ...change, before: { ...change.before, value: { from: "nothing" } } } : change;
    return {
        changes: { ...found, keptColumns: keptColumns.map(asFreed) },
        steps: freed.map(({ after }) => ({
            sql: `ALTER TABLE ${pathInSql("pgsql", table.schema, table.name)} ALTER COLUMN ${name(after.was!)} DROP EXPRESSION`,
            does: "change",
            about: after.was!,
        })),
    };
}

export async function pgsqlPlan(found: TableChanges, server: PlanServer): Promise<DesignStep[]> {
    const { changes: all, steps: first } = freeColumns(found);
    const [indexes, checks, foreignKeys] = [commentChanges(all.indexes), commentChanges(all.checks), commentChanges(all.foreignKeys)];
    const steps = await changeSteps({ ...all, indexes: indexes.parts, checks: checks.parts, foreignKeys: foreignKeys.parts }, server);
    const table = { schema: all.before.schema, name: all.after.name };
    const comments = [...indexes.comments, ...checks.comments, ...foreignKeys.comments];
    const settings = all.addedColumns.flatMap((column) =>
        columnSettings(column).map((clause): DesignStep => ({
            sql: `ALTER TABLE ${pathInSql("pgsql", table.schema, table.name)} ALTER COLUMN ${name(column.name)} ${clause}`,
            does: "change",
            about: column.name,
        })),
    );
    return [
        ...first,
        ...steps,
        ...settings,
        ...comments.flatMap(({ part, comment }) =>
            partComment(table, part, comment).map((sql): DesignStep => ({ sql, does: "change", about: part.name })),
        ),
    ];
}

async function changeSteps(found: TableChanges, server: PlanServer): Promise<DesignStep[]> {
    const { ask } = server;
    const { before, after } = found;
    const table = { schema: before.schema, name: after.name };
    const old = pathInSql("pgsql", before.schema, before.name);
    const path = pathInSql("pgsql", table.schema, table.name);
    const alter = (clause: string): string => `ALTER TABLE ${path} ${clause}`;
    const retyped = found.keptColumns.filter(isOtherType).map(({ after: column }) => column.name);
    const depends = (change: ColumnChange): boolean => computesFrom("pgsql", change, retyped);
    const isAnew = found.keptColumns.some((change) => mustBeRecreated(0)(change) || depends(change));
    const [[written] = []] = isAnew ? await ask({ text: "select current_setting('server_version_num')::int / 10000" }) : [];
    const version = Number(written);
    /**
     * Such a column is kept: its expression is NULL while the other columns get their types. For a virtual column, that isn't possible if
     * the table has checks.
     */
    const hasChecks = before.checks.length + after.checks.length > 0;
    const canWait = ({ before: column, after: wanted }: ColumnChange): boolean =>
        version >= 17
        && !(isVirtual(column) && hasChecks)
        && column.nullable
        && wanted.nullable
        && isDeepStrictEqual(column.value, wanted.value);
    const isMadeAnew = (change: ColumnChange): boolean =>
        mustBeRecreated(version)(change) || computedFromDropped(found, change) || (depends(change) && !canWait(change));
    const waiting = found.keptColumns.filter((change) => depends(change) && !isMadeAnew(change));
    const changes = withColumnsMadeAnew(found, isMadeAnew);
    const again = found.keptColumns.filter(isMadeAnew).map(({ after: column }) => column);
    const compute = ({ after: column }: ColumnChange, expression: string): DesignStep => ({
        sql: alter(`ALTER COLUMN ${name(column.name)} SET EXPRESSION AS ${enclosed("pgsql", expression)}`),
        does: "change",
        about: column.was!,
        costs: rewriteCost,
    });

    const isTouched = changes.droppedColumns.length > 0 || changes.keptColumns.some(isOtherType);
    const views = isTouched && !server.isOnlyTable ? await ask({ text: dependentViews, parameters: [old] }) : [];
    const whyNot = (column: string): string | undefined => {
        const names = views.filter(([of]) => of === column).map(([, schema, view]) => pathInSql("pgsql", String(schema), String(view)));
        if (names.length === 0) {
            return undefined;
        }
        return names.length === 1
            ? `The view ${names[0]} uses ${column}. Drop it first, and create it again afterwards.`
            : `The views ${names.join(", ")} use ${column}. Drop them first, and create them again afterwards.`;
    };

    const steps = await alterSteps(
        "pgsql",
        changes,
        {
            ddl: pgsqlTableDdl,
            renameTable: (_, to) => `ALTER TABLE ${old} RENAME TO ${name(to)}`,
            dropConstraint: (part) => alter(`DROP CONSTRAINT ${name(part.name)}`),
            dropIndex: (index) => `DROP INDEX ${pathInSql("pgsql", table.schema, index.name)}`,
            renamePart: (from, part) =>
                "role" in part && !isKey(part)
                    ? `ALTER INDEX ${pathInSql("pgsql", table.schema, from)} RENAME TO ${name(part.name)}`
                    : alter(`RENAME CONSTRAINT ${name(from)} TO ${name(part.name)}`),
            dropColumn: (column) => [alter(`DROP COLUMN ${name(column.name)}`)],
            renameColumn: (from, to) => alter(`RENAME COLUMN ${name(from)} TO ${name(to)}`),
            async changeColumn(change) {
                const steps = await changeColumn(change, path, old, server);
                const fails = isOtherType(change) ? whyNot(change.after.was!) : undefined;
                return fails === undefined ? steps : steps.map((step) => ({ ...step, fails }));
            },
            aroundChanges: {
                first: waiting.map((change) => compute(change, `NULL::${change.after.type}`)),
                last: waiting.map((change) => compute(change, (change.after.value as { expression: string }).expression)),
            },
            addColumn: (column) => alter(`ADD COLUMN ${pgsqlTableDdl.column(column)}`),
            writesRows: ({ value }) => value.from === "identity" || (value.from === "expression" && value.stored),
            addConstraint: (text, part) => [
                alter(`ADD ${text}`),
                ...("role" in part ? indexRoles(table, part) : []),
                ...partComment(table, part),
            ],
            createIndex: (index) => [pgsqlTableDdl.createIndex(table, index), ...indexRoles(table, index), ...partComment(table, index)],
            changeOptions: (was, wanted) => {
                const byIndex = after.indexes.some(({ options }) => "replica identity" in options);
                return optionClauses(was, wanted)
                    .filter((clause) => !byIndex || clause !== "REPLICA IDENTITY DEFAULT")
                    .map(alter);
            },
            commentTable: (_, comment) => tableComment(table, comment),
            commentColumn: (column, _, comment) => columnComment(table, column, comment),
            whyNot: (column, does) => (does === "drop" ? whyNot(column) : undefined),
        },
        server,
    );
    // The column's values aren't lost, but its position and its own privileges are.
    return steps.map((step) =>
        step.does === "drop" && again.some(({ was }) => was === step.about)
            ? {
                  ...step,
                  costs: `${step.about} is recreated: it becomes the last column and loses privileges that were granted on it alone.`,
              }
            : step,
    );
}
