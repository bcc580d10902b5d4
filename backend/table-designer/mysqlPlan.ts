import { isDeepStrictEqual } from "node:util";
import { nameInSql, pathInSql } from "../../language/sqlNames.ts";
import { enclosed } from "../ddl/tableDdl.ts";
import { specialParts } from "../ddl/mysqlSpecialParts.ts";
import { mysqlTableDdl, tableSettings } from "../ddl/mysqlTableDdl.ts";
import type { Column, Index } from "../metaInfo/schemaModel.ts";
import { mentions } from "./columnsInSql.ts";
import type { DesignColumn, DesignStep } from "./designTypes.ts";
import { droppedColumnLoss, missingValues } from "./planSentences.ts";
import type { PlanServer } from "./planServer.ts";
import { rowsAgainst } from "./rowsAgainst.ts";
import {
    computedFromDropped,
    computesFrom,
    withColumnsMadeAnew,
    withPartsMadeAnew,
    type ColumnChange,
    type TableChanges,
} from "./tableChanges.ts";
import { keepsRows, typeChangeLoss } from "./typeChanges.ts";

const name = (text: string): string => nameInSql("mysql", text);

const isVirtual = ({ value }: Column): boolean => value.from === "expression" && !value.stored;

/** Otherwise, a stored column keeps its values. */
const isStillComputed = ({ after }: ColumnChange): boolean => after.value.from === "expression";

/**
 * Returns the columns that can't be changed, only recreated: a virtual column that becomes any other kind, or the other way round, one that
 * was computed from a dropped column, and everything that is computed from one of these or from a renamed column.
 */
function recreated(changes: TableChanges, renamed: readonly string[]): ReadonlySet<ColumnChange> {
    const { keptColumns } = changes;
    const found = new Set(
        keptColumns.filter(
            (change) =>
                isVirtual(change.before) !== isVirtual(change.after) || (isStillComputed(change) && computedFromDropped(changes, change)),
        ),
    );
    const names = [...renamed, ...[...found].map(({ after }) => after.name)];
    for (;;) {
        const next = keptColumns.find((change) => isStillComputed(change) && !found.has(change) && computesFrom("mysql", change, names));
        if (!next) {
            return found;
        }
        found.add(next);
        names.push(next.after.name);
    }
}

const copies = "All rows are rewritten, and nobody can change them in the meantime.";

/** With a binary log, MySQL refuses to add a column with such a default, but accepts the default later. */
const isUnforeseen = ({ value }: Column): boolean =>
    value.from === "default"
    && /\b(?:uuid|uuid_short|rand|random_bytes|sysdate|(?:current_|session_|system_)?user)\s*\(/i.test(value.expression);

/** MariaDB would give existing rows an empty text, which isn't JSON, and then refuse every change of these rows. */
const isEmptyJson = ({ type, nullable, value }: Column): boolean => /^json$/i.test(type) && !nullable && value.from === "nothing";

const isText = (type: string): boolean => /char|text|enum|set/i.test(type);

/** Returns the columns that needn't be moved: the longest sequence that is already in order. */
function settledColumns(positions: readonly number[]): ReadonlySet<number> {
    /** For each column, the longest ordered sequence that ends with it: its length and the column before the last. */
    const rows: { length: number; before: number }[] = [];
    for (const [at, position] of positions.entries()) {
        let row = { length: 1, before: -1 };
        for (let other = 0; other < at; other++) {
            if (positions[other]! < position && rows[other]!.length >= row.length) {
                row = { length: rows[other]!.length + 1, before: other };
            }
        }
        rows.push(row);
    }
    const longest = Math.max(0, ...rows.map(({ length }) => length));
    const settled = new Set<number>();
    for (let at = rows.findIndex(({ length }) => length === longest); at >= 0; at = rows[at]!.before) {
        settled.add(positions[at]!);
    }
    return settled;
}

const withoutWas = ({ was: _was, ...column }: DesignColumn): Column => column;

interface Clause extends DesignStep {
    copies?: boolean;
    /** Whether it makes a column of a foreign key required. The server refuses that while it copies rows. */
    isKeyRequired?: boolean;
    /** In which round the clause must run if columns are renamed on their own: "drop" removes what is in the way. */
    round?: "drop" | "rename";
}

/** The table's columns that foreign keys of any table refer to, with these keys. */
const targetColumns = `select referenced_column_name, table_name, constraint_name from information_schema.key_column_usage
    where table_schema = database() and referenced_table_schema = database() and referenced_table_name = ?`;

/** Whether columns must be renamed by a statement of their own. The server requires that for columns of foreign keys. */
async function isRenamedAlone(
    { before, after, keptColumns, droppedColumns, addedColumns, indexes, checks, foreignKeys }: TableChanges,
    ask: PlanServer["ask"],
): Promise<boolean> {
    const renamed = keptColumns.flatMap(({ after: { was, name: called } }) => (was === called ? [] : was!));
    const isOther =
        [
            droppedColumns,
            addedColumns,
            ...[indexes, checks, foreignKeys].flatMap((parts) => [parts.dropped, parts.renamed, parts.added]),
        ].some((parts) => parts.length > 0)
        || keptColumns.some((change) => !isDeepStrictEqual(change.before, withoutWas(change.after)))
        || before.columns.some(({ name: called }, at) => keptColumns[at]?.after.was !== called)
        || !isDeepStrictEqual(before.options, after.options);
    if (renamed.length === 0 || !isOther) {
        return false;
    }
    if (addedColumns.some(({ name: called }) => renamed.includes(called))) {
        // Otherwise the server would attach the old column's keys to the new one.
        return true;
    }
    const targets = await ask({ text: targetColumns, parameters: [before.name] });
    const inKeys = new Set([...before.foreignKeys.flatMap(({ columns }) => columns), ...targets.map(([column]) => String(column))]);
    return renamed.some((column) => inKeys.has(column));
}

/** Reports a foreign key that the server would no longer accept if the type of this column changes. */
async function tiedType({ before, foreignKeys }: TableChanges, column: string, ask: PlanServer["ask"]): Promise<Pick<DesignStep, "fails">> {
    const isKept = (key: string): boolean => !foreignKeys.dropped.some((other) => other.name === key);
    const own = before.foreignKeys.find(({ name: key, columns }) => columns.includes(column) && isKept(key));
    const targets = own ? [] : await ask({ text: targetColumns, parameters: [before.name] });
    const [, table = "", key = own?.name] =
        targets.find(([target, from, other]) => target === column && (from !== before.name || isKept(String(other)))) ?? [];
    const called = `The foreign key ${String(key)}${table === "" ? "" : ` of ${String(table)}`}`;
    return key === undefined
        ? {}
        : { fails: `${called} needs the same type on both sides. Drop it first, and create it again when both columns have the new type.` };
}

/** MySQL 5.7 and MariaDB 10.4 can only rename a column together with its definition. */
const hasNoRename = /^5\.|^10\.[0-4]\..*mariadb/i;

const versioned = "WITH SYSTEM VERSIONING";

/** An index that queries ignore is otherwise the same index. */
const shownOptions = ({ options: { ignored: _ignored, invisible: _invisible, ...options } }: Index): Index["options"] => options;

const dropIndex = ({ role, name: called }: Index): string => (role === "primary key" ? "DROP PRIMARY KEY" : `DROP INDEX ${name(called)}`);

/**
 * Recreates what the server can't change. MySQL refuses to rename a column while an expression of the table uses it. MariaDB renames it there,
 * too.
 */
function withExpressionsMadeAnew(found: TableChanges, renamed: readonly string[]): TableChanges {
    const { dropped, added, ...indexes } = found.indexes;
    const known = new Set([...added, ...indexes.renamed.map(({ part }) => part)]);
    const usesRenamed = ({ parts }: Index): boolean =>
        parts.some(({ isExpression, column }) => isExpression && renamed.some((other) => mentions("mysql", column, other)));
    const again = found.after.indexes.filter((index) => usesRenamed(index) && !known.has(index));
    const anew = recreated(found, renamed);
    const changes = withColumnsMadeAnew(
        { ...found, indexes: { ...indexes, dropped: [...dropped, ...again], added: [...added, ...again] } },
        (change) => anew.has(change),
    );
    return { ...changes, checks: withPartsMadeAnew(changes, renamed).checks };
}

/**
 * Combines everything possible into one ALTER TABLE. The server commits each statement, so these changes are made together or not at all.
 */
export async function mysqlPlan(found: TableChanges, { ask, count, isOnlyTable }: PlanServer): Promise<DesignStep[]> {
    const isVersionNeeded =
        found.columnNames.length > 0 || found.addedColumns.some((column) => isUnforeseen(column) || isEmptyJson(column));
    const [[version] = []] = isVersionNeeded ? await ask({ text: "select version()" }) : [];
    const isMariadb = /mariadb/i.test(String(version));
    const renamed = isMariadb ? [] : found.columnNames.map(({ to }) => to);
    const changes = withExpressionsMadeAnew(found, renamed);
    const { before, after, indexes, checks, foreignKeys } = changes;
    const path = pathInSql("mysql", before.schema, before.name);
    const clauses: Clause[] = [];
    const late: Clause[] = [];
    const isAlone = await isRenamedAlone(changes, ask);
    const renaming = (column: Column, from: string, to: string, isWhole = hasNoRename.test(String(version))): string =>
        isWhole
            ? `CHANGE COLUMN ${name(from)} ${mysqlTableDdl.column({ ...column, name: to })}`
            : `RENAME COLUMN ${name(from)} TO ${name(to)}`;

    for (const { name: called } of [...checks.dropped, ...checks.renamed.map(({ from }) => ({ name: from }))]) {
        clauses.push({ sql: `DROP CONSTRAINT ${name(called)}`, does: "drop", about: called, round: "drop" });
    }
    const hiding = indexes.added.flatMap((index) => {
        const before = indexes.dropped.find(
            (other) =>
                other.name === index.name
                && !isDeepStrictEqual(other, index)
                && isDeepStrictEqual({ ...other, options: shownOptions(other) }, { ...index, options: shownOptions(index) }),
        );
        return before ? [{ before, index }] : [];
    });
    for (const { before: own, index } of hiding) {
        const word = "ignored" in { ...own.options, ...index.options } ? ["NOT IGNORED", "IGNORED"] : ["VISIBLE", "INVISIBLE"];
        const isHidden = "ignored" in index.options || "invisible" in index.options;
        clauses.push({ sql: `ALTER INDEX ${name(index.name)} ${word[Number(isHidden)]}`, does: "change", about: index.name });
    }
    for (const index of indexes.dropped.filter((other) => !hiding.some(({ before: own }) => own === other))) {
        clauses.push({ sql: dropIndex(index), does: "drop", about: index.name, ...(index.role !== "primary key" && { round: "drop" }) });
    }
    const taken = new Set([...before.columns, ...after.columns].map((column) => column.name.toLowerCase()));
    for (const column of changes.droppedColumns) {
        const told = await droppedColumnLoss("mysql", path, column, count);
        let called = column.name;
        const isRecreated = changes.addedColumns.some(({ was }) => was === column.name);
        const isFirst = renamed.length > 0 && (isRecreated || column.value.from === "expression");
        if (isAlone && !isFirst && changes.columnNames.some(({ to }) => to === column.name)) {
            // Another column takes this name first, and this one can't be dropped before the columns that are computed from it have
            // changed.
            while (taken.has(called.toLowerCase())) {
                called += "_";
            }
            const renames = [{ from: column.name, to: called }];
            clauses.push({ sql: renaming(column, column.name, called), does: "change", about: column.name, round: "rename", renames });
        }
        clauses.push({ sql: `DROP COLUMN ${name(called)}`, does: "drop", about: column.name, ...(isFirst && { round: "drop" }), ...told });
    }

    const kept = new Map(changes.keptColumns.map((change) => [change.after.name, change]));
    const positions = new Map(before.columns.map((column, at) => [column.name, at]));
    const positionOf = ({ name: called }: DesignColumn): number => positions.get(kept.get(called)?.after.was ?? "") ?? -1;
    const settled = settledColumns(after.columns.map(positionOf).filter((position) => position >= 0));
    const lastSettled = after.columns.findLastIndex((column) => settled.has(positionOf(column)));
    const isOtherCollation = before.options.collate !== after.options.collate;
    for (const [at, column] of after.columns.entries()) {
        const change = kept.get(column.name);
        const place = at === 0 ? " FIRST" : ` AFTER ${name(after.columns[at - 1]!.name)}`;
        if (!change) {
            const isLate = !isMariadb && isUnforeseen(column);
            const first: Column = isLate ? { ...column, value: { from: "nothing" } } : column;
            const text = mysqlTableDdl.column(first);
            const isGiven = column.nullable || first.value.from !== "nothing";
            const empty = /^(?:date|timestamp)/i.test(column.type) ? "0000-00-00" : "an empty value or 0";
            clauses.push({
                sql: `ADD COLUMN ${text}${at > lastSettled ? "" : place}`,
                does: "add",
                about: column.name,
                copies: column.value.from === "expression" && column.value.stored,
                ...(!isGiven && { costs: `Existing rows get ${empty} for ${column.name}.` }),
                ...(isMariadb && isEmptyJson(column) && (await missingValues("mysql", path, undefined, count, column.name))),
                ...(isGiven && isLate && { costs: `Existing rows get no value for ${column.name}.` }),
            });
            if (isLate && column.value.from === "default") {
                const sql = `ALTER COLUMN ${name(column.name)} SET DEFAULT ${enclosed("mysql", column.value.expression)}`;
                late.push({ sql, does: "change", about: column.name });
            }
            continue;
        }
        const text = mysqlTableDdl.column(column);
        const was = column.was!;
        const isMoved = !settled.has(positionOf(column));
        const isRenamed = was !== column.name;
        const renames = [{ from: was, to: column.name }];
        const isFollowing = isOtherCollation && isText(column.type) && column.options.collate === undefined;
        const { value } = change.before;
        // MySQL only renames a column if the defaults that use it are written again.
        const isTied = value.from === "default" && renamed.some((other) => mentions("mysql", value.expression, other));
        const isChanged = isMoved || isFollowing || (isTied && !isAlone) || !isDeepStrictEqual(change.before, withoutWas(column));
        if (isAlone && !isStillComputed(change) && value.from === "expression" && computesFrom("mysql", change, renamed)) {
            // The column keeps its values, but must stop being computed before the renaming.
            const free = mysqlTableDdl.column({ ...change.before, name: was, value: { from: "nothing" } });
            clauses.push({ sql: `MODIFY COLUMN ${free}`, does: "change", about: was, round: "drop" });
        }
        if (isAlone ? isRenamed || isTied : isRenamed && !isChanged) {
            const sql = renaming(change.before, was, column.name, isTied || undefined);
            clauses.push({ sql, does: "change", about: was, round: "rename", renames });
        }
        if (isChanged) {
            const words = isRenamed && !isAlone ? `CHANGE COLUMN ${name(was)}` : "MODIFY COLUMN";
            const isOtherType = !keepsRows("mysql", change.before.type, column.type);
            const [oldType, newType] = [change.before.type, column.type].map((type) => type.toLowerCase().replace(/\(\d+\)/, ""));
            clauses.push({
                sql: `${words} ${text}${isMoved ? place : ""}`,
                does: "change",
                about: was,
                ...(isRenamed && !isAlone && { renames }),
                copies: isOtherType || isFollowing,
                isKeyRequired:
                    change.before.nullable
                    && !column.nullable
                    && !isMoved
                    && before.foreignKeys.some(({ columns }) => columns.includes(was)),
                ...(column.value.from === "expression" && (await droppedColumnLoss("mysql", path, { ...change.before, name: was }, count))),
                ...(isOtherType && (await typeChangeLoss("mysql", path, was, change.before.type, column.type, count))),
                ...(change.before.nullable
                    && !column.nullable
                    && column.value.from !== "identity"
                    && (await missingValues("mysql", path, was, count))),
                // A comparison of structures moves the foreign keys itself.
                ...(isOtherType && oldType !== newType && !isOnlyTable && (await tiedType(changes, was, ask))),
            });
        }
    }
    for (const { from, part } of indexes.renamed) {
        clauses.push({ sql: `RENAME INDEX ${name(from)} TO ${name(part.name)}`, does: "change", about: from });
    }
    for (const index of indexes.added.filter((other) => !hiding.some(({ index: own }) => own === other))) {
        clauses.push({
            sql: `ADD ${mysqlTableDdl.key(index)}`,
            does: "add",
            about: index.name || index.role,
            ...(await rowsAgainst("mysql", changes, index, count)),
        });
    }
    // Otherwise MySQL could give a new check the name of one that the same statement drops and adds again.
    let number = Math.max(0, ...[...before.checks, ...after.checks].map((check) => Number(/_chk_(\d+)$/.exec(check.name)?.[1] ?? 0)));
    for (const check of [...checks.added, ...checks.renamed.map(({ part }) => part)]) {
        const called = check.name === "" && number > 0 ? `${before.name}_chk_${++number}` : check.name;
        clauses.push({
            sql: `ADD ${mysqlTableDdl.check({ ...check, name: called })}`,
            does: "add",
            about: check.name || check.expression,
            copies: true,
            ...(await rowsAgainst("mysql", changes, check, count)),
        });
    }
    const newKeys = [...foreignKeys.added, ...foreignKeys.renamed.map(({ part }) => part)];
    for (const key of newKeys) {
        // The table gets its new name last.
        const isOwn = key.targetTable === after.name && key.targetSchema === after.schema;
        clauses.push({
            sql: `ADD ${mysqlTableDdl.foreignKey(isOwn ? { ...key, targetTable: before.name } : key)}`,
            does: "add",
            about: key.name || key.targetTable,
            copies: true,
            ...(await rowsAgainst("mysql", changes, key, count)),
        });
    }
    const old = new Map(tableSettings(before));
    const wanted = tableSettings(after);
    if ([...old.keys()].some((word) => !wanted.some(([other]) => other === word))) {
        throw new Error("An option of the table can't be removed. Give it another value.");
    }
    const [own, other] = [specialParts(before.options.definition), specialParts(after.options.definition)];
    const versions = [own, other].map(({ rules }) => rules.includes(versioned));
    const [ownRules, otherRules] = [own, other].map(({ rules }) => rules.filter((rule) => rule !== versioned));
    // A table with its own period columns is versioned from its creation.
    const isSwitched = versions[0] !== versions[1] && ![...ownRules!, ...otherRules!].some((rule) => /SYSTEM_TIME/i.test(rule));
    if (!isDeepStrictEqual(ownRules, otherRules) || (versions[0] !== versions[1] && !isSwitched)) {
        throw new Error("The table's periods and row history can't be changed here.");
    }
    const movedNames = [...changes.droppedColumns, ...(renamed.length > 0 ? found.columnNames.map(({ from }) => ({ name: from })) : [])];
    const [divided] = own.partitions.split("\n(");
    const divides = movedNames.find((column) => other.partitions !== "" && mentions("mysql", divided!, column.name));
    if (divides) {
        throw new Error(`The table's partitions use ${divides.name}, so the server can't rename or drop it. Remove the partitions first.`);
    }
    for (const [word, value] of wanted.filter(([other, given]) => old.get(other) !== given)) {
        clauses.push({ sql: `${word} = ${value}`, does: "change", about: before.name, copies: word !== "COMMENT" });
    }
    // Combined with other changes, the renaming would leave foreign keys of other tables with the old name.
    const newName: Clause[] =
        before.name === after.name
            ? []
            : [{ sql: `RENAME TO ${pathInSql("mysql", after.schema, after.name)}`, does: "change", about: before.name }];

    const oldKeys = [...foreignKeys.dropped.map((key) => key.name), ...foreignKeys.renamed.map(({ from }) => from)];
    const drops = oldKeys.map((called): Clause => ({ sql: `DROP FOREIGN KEY ${name(called)}`, does: "drop", about: called }));
    // MySQL can only add one FULLTEXT index at a time.
    const others = clauses.filter(({ sql }) => sql.startsWith("ADD FULLTEXT")).slice(1);
    const required = clauses.some((clause) => clause.copies) ? clauses.filter((clause) => clause.isKeyRequired) : [];
    const together = clauses.filter((clause) => !others.includes(clause) && !required.includes(clause));
    // The server can't always drop and add foreign keys in one statement.
    const rounds = isAlone
        ? (["drop", "rename", undefined] as const).map((round) => [
              ...drops.filter(() => round === "drop"),
              ...together.filter((clause) => clause.round === round),
          ])
        : newKeys.length > 0
          ? [drops, together]
          : [[...drops, ...together]];
    rounds.splice(-1, 0, required);
    const steps = [...rounds, ...others.map((clause) => [clause]), late, newName]
        .filter((round) => round.length > 0)
        .map((round) => joined(path, before.name, round));
    if (own.partitions !== other.partitions) {
        const isWhole = other.partitions === "";
        const table = isWhole ? path : pathInSql("mysql", after.schema, after.name);
        const sql = `ALTER TABLE ${table} ${isWhole ? "REMOVE PARTITIONING" : other.partitions}`;
        // Partitioning is removed before any keys that it wouldn't allow are added. It is added after the keys that it needs.
        steps.splice(isWhole ? 0 : steps.length, 0, { sql, does: "change", about: before.name, costs: copies });
    }
    if (before.options.engine === "Aria" && after.options.engine !== "Aria" && !("page_checksum" in after.options)) {
        // Otherwise the server keeps this option.
        steps.push({
            sql: `ALTER TABLE ${pathInSql("mysql", after.schema, after.name)} PAGE_CHECKSUM = DEFAULT`,
            does: "change",
            about: before.name,
        });
    }
    if (isSwitched) {
        const sql = `ALTER TABLE ${pathInSql("mysql", after.schema, after.name)} ${versions[1] ? "ADD" : "DROP"} SYSTEM VERSIONING`;
        steps.push({
            sql,
            does: "change",
            about: before.name,
            costs: copies,
            ...(versions[0] && { loses: "The history of its rows is lost." }),
        });
    }
    if (steps.length === 0 || !versions[0]) {
        return steps;
    }
    // The change also affects the row history, which the server must be told to allow.
    const allowed = (value: string): DesignStep => ({
        sql: `SET system_versioning_alter_history = ${value}`,
        does: "change",
        about: before.name,
    });
    return [allowed("KEEP"), ...steps, allowed("DEFAULT")];
}

function joined(path: string, table: string, clauses: readonly Clause[]): DesignStep {
    const [first, ...more] = clauses;
    const all = (word: "loses" | "fails" | "costs"): string | undefined =>
        clauses
            .map((clause) => clause[word])
            .filter(Boolean)
            .join(" ") || undefined;
    const [loses, fails] = [all("loses"), all("fails")];
    const renames = clauses.flatMap((clause) => clause.renames ?? []);
    const costs = [clauses.some((clause) => clause.copies) && copies, all("costs")].filter(Boolean).join(" ");
    return {
        sql:
            more.length > 0
                ? `ALTER TABLE ${path}\n${clauses.map(({ sql }) => `    ${sql}`).join(",\n")}`
                : `ALTER TABLE ${path} ${first!.sql}`,
        does: clauses.every(({ does }) => does === first!.does) ? first!.does : "change",
        about: clauses.every(({ about }) => about === first!.about) ? first!.about : table,
        ...(renames.length > 0 && { renames }),
        ...(loses && { loses }),
        ...(fails && { fails }),
        ...(costs && { costs }),
    };
}
