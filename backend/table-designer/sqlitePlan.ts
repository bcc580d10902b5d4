import { isDeepStrictEqual } from "node:util";
import { blockComment } from "../../language/expressions.ts";
import { nameInSql } from "../../language/sqlNames.ts";
import { textInSql } from "../../language/sqlTexts.ts";
import { counted } from "../counted.ts";
import { sqliteTableDdl, sqliteTableText } from "../ddl/sqliteTableDdl.ts";
import { isKey } from "../ddl/tableDdl.ts";
import type { Column, Index } from "../metaInfo/schemaModel.ts";
import type { DesignColumn, DesignStep, TableDesign } from "./designTypes.ts";
import { changedOptions, droppedColumnLoss, missingValues } from "./planSentences.ts";
import type { PlanServer } from "./planServer.ts";
import { rowsAgainst } from "./rowsAgainst.ts";
import type { ColumnChange, PartChanges, TableChanges } from "./tableChanges.ts";
import { notesOf, withKeyNames } from "./sqliteNotes.ts";
import { storesNumbers, typeChangeLoss } from "./typeChanges.ts";

const name = (text: string): string => nameInSql("sqlite", text);
const text = (value: string): string => textInSql("sqlite", value);

const isChanged = <Part>({ dropped, renamed, added }: PartChanges<Part>): boolean => dropped.length + renamed.length + added.length > 0;

/** Whether ALTER TABLE can add the column. That requires a constant value for existing rows. */
function canBeAdded({ nullable, value }: DesignColumn): boolean {
    switch (value.from) {
        case "nothing":
            return nullable;
        case "default":
            return /^(?:x?'(?:[^']|'')*'|[-+]?[\d.]+)$/i.test(value.expression);
        case "identity":
            return false;
        case "expression":
            return !value.stored;
    }
}

const isSame = (one: string, other: string): boolean => one.toLowerCase() === other.toLowerCase();

const isComputed = ({ value }: Column): boolean => value.from === "expression";

const counts = ({ value }: Column): boolean => value.from === "identity" && "autoincrement" in value.options;

/** Whether the table must be rebuilt, since ALTER TABLE supports only a few changes. */
function mustBeRecreated({ before, after, keptColumns, addedColumns, indexes, foreignKeys, checks }: TableChanges): boolean {
    const keys = { dropped: indexes.dropped.filter(isKey), renamed: [], added: indexes.added.filter(isKey) };
    const kept = before.columns.map(({ name: was }) => was).filter((was) => keptColumns.some(({ after: column }) => column.was === was));
    const order = after.columns.map(({ was }) => was);
    return (
        isChanged(keys)
        || isChanged(foreignKeys)
        || isChanged(checks)
        || changedOptions(before.options, after.options).length > 0
        || keptColumns.some(({ before: column, after: { was: _was, ...wanted } }) => !isDeepStrictEqual(column, wanted))
        || kept.some((was, at) => order[at] !== was)
        || !addedColumns.every(canBeAdded)
    );
}

const isRetyped = (change: ColumnChange | undefined): boolean =>
    change !== undefined && change.before.type !== change.after.type && storesNumbers(change.after.type);

/** A column's values as a numeric column would store them. */
const numbered = (column: string): string => `iif(${column} = CAST(${column} AS NUMERIC), CAST(${column} AS NUMERIC), ${column})`;

/** Finds texts that become the same number in a numeric column, such as "1" and "01". */
async function doubledByTypes(
    { before, keptColumns }: TableChanges,
    { parts, options }: Index,
    count: PlanServer["count"],
): Promise<Pick<DesignStep, "fails">> {
    const columns = parts.map(({ column }) => keptColumns.find(({ after }) => after.name === column));
    if (options.where !== undefined || !columns.every(Boolean) || !columns.some(isRetyped)) {
        return {};
    }
    const old = columns.map((change) => name(change!.after.was!));
    const values = old.map((column, at) => (isRetyped(columns[at]) ? numbered(column) : column));
    const filled = old.map((column) => `${column} IS NOT NULL`).join(" AND ");
    const groups = `SELECT 1 FROM ${name(before.name)} WHERE ${filled} GROUP BY ${values.join(", ")} HAVING COUNT(*) > 1`;
    const twice = await count(`SELECT COUNT(*) FROM (${groups})`);
    return twice ? { fails: `${counted(twice, "value")} of ${old.join(" and ")} would occur in several rows.` } : {};
}

/** Returns the columns to copy into the new table. Rows keep their row ids, since others may refer to them, such as a full-text index. */
function copiedColumns({ before, after, keptColumns }: TableChanges): { from: string; to: string }[] {
    const copied = keptColumns
        .filter((change) => !isComputed(change.after))
        .map(({ after: column }) => ({ from: name(column.name), to: name(column.name) }));
    const names = new Set([...before.columns, ...after.columns].map((column) => column.name.toLowerCase()));
    const number = ["rowid", "_rowid_", "oid"].find((word) => !names.has(word));
    const counting = after.columns.find(({ value }) => value.from === "identity");
    const isNumbered = !("without rowid" in before.options || "without rowid" in after.options);
    if (number === undefined || !isNumbered || counting?.was !== undefined) {
        return copied;
    }
    return [{ from: number, to: counting ? name(counting.name) : number }, ...copied];
}

/** Returns the text of the new table with the comments from the old one. */
function newTable(design: TableDesign, written: string): string {
    const notes = notesOf(written);
    const before = new Map(design.columns.map((column) => [column.name, column.was]));
    return sqliteTableText(
        withKeyNames(design, notes),
        (column) => (notes.ofColumns.get(before.get(column) ?? "") ?? []).map((comment) => ` ${blockComment(comment)}`).join(""),
        notes.others.map((comment) => `\n    ${blockComment(comment)}`).join(""),
    );
}

/** Returns the table's triggers as they will be after the renaming. */
async function triggersAfter(before: string, after: string, renames: readonly DesignStep[], { ask }: PlanServer): Promise<string[]> {
    const triggersOf = async (table: string): Promise<string[]> => {
        const text = "SELECT sql FROM sqlite_schema WHERE type = 'trigger' AND tbl_name = ? COLLATE NOCASE ORDER BY rowid";
        return (await ask({ text, parameters: [table] })).map(([sql]) => String(sql));
    };
    const old = await triggersOf(before);
    if (renames.length === 0 || old.length === 0) {
        return old;
    }
    // Only SQLite itself can rename columns in the triggers' texts. Others can still read in the meantime, and the renaming is rolled back
    // immediately.
    await ask({ text: "BEGIN IMMEDIATE" });
    try {
        for (const { sql } of renames) {
            await ask({ text: sql });
        }
        return await triggersOf(after);
    } finally {
        await ask({ text: "ROLLBACK" });
    }
}

/** Returns a name for a table that exists only during the save. */
async function freeName(wanted: string, { ask }: PlanServer): Promise<string> {
    const taken = new Set((await ask({ text: "SELECT name FROM sqlite_schema" })).map(([other]) => String(other).toLowerCase()));
    let free = wanted;
    while (taken.has(free.toLowerCase())) {
        free += "_";
    }
    return free;
}

export async function sqlitePlan(changes: TableChanges, server: PlanServer): Promise<DesignStep[]> {
    const { before, after, indexes } = changes;
    const { count } = server;
    const old = name(before.name);
    const steps: DesignStep[] = [];
    if (before.name !== after.name) {
        // SQLite refuses a new name that differs only in case.
        const between = isSame(before.name, after.name) ? [await freeName(`${after.name}_old`, server)] : [];
        let from = before.name;
        for (const to of [...between, after.name]) {
            steps.push({ sql: `ALTER TABLE ${name(from)} RENAME TO ${name(to)}`, does: "change", about: before.name });
            from = to;
        }
    }
    const alter = (clause: string): string => `ALTER TABLE ${name(after.name)} ${clause}`;
    /** Dropped columns with their names at that time. They are renamed if another column takes their name. */
    const gone = changes.droppedColumns.map((column) => {
        let between = column.name;
        while (
            changes.columnNames.some(({ to }) => isSame(to, between))
            || (between !== column.name && before.columns.some((other) => isSame(other.name, between)))
        ) {
            between += "_";
        }
        return { column, name: between };
    });
    const away = gone
        .filter(({ column, name: between }) => column.name !== between)
        .map(({ column, name: to }) => ({ from: column.name, to }));
    for (const { from, to } of [...away, ...changes.columnNames]) {
        steps.push({ sql: alter(`RENAME COLUMN ${name(from)} TO ${name(to)}`), does: "change", about: from });
    }
    const renames = [...steps];
    // A table must always have at least one column.
    const isAnew = mustBeRecreated(changes) || changes.keptColumns.length === 0;
    if (isAnew && before.options.definition) {
        throw new Error("SQLite can't change a virtual table. Create a new one.");
    }
    // An index can't be renamed, only recreated.
    const oldIndexes = [...indexes.dropped, ...indexes.renamed.map(({ from, part }) => ({ ...part, name: from }))].filter(
        (index) => !isKey(index),
    );
    const newIndexes = [...indexes.added, ...indexes.renamed.map(({ part }) => part)].filter((index) => !isKey(index));
    if (!isAnew) {
        for (const index of oldIndexes) {
            steps.push({ sql: `DROP INDEX ${name(index.name)}`, does: "drop", about: index.name });
        }
        for (const { column, name: called } of gone) {
            const told = await droppedColumnLoss("sqlite", old, column, count);
            steps.push({ sql: alter(`DROP COLUMN ${name(called)}`), does: "drop", about: column.name, ...told });
        }
        for (const column of changes.addedColumns) {
            steps.push({ sql: alter(`ADD COLUMN ${sqliteTableDdl.column(column)}`), does: "add", about: column.name });
        }
        for (const index of newIndexes) {
            const told = await rowsAgainst("sqlite", changes, index, count);
            steps.push({ sql: sqliteTableDdl.createIndex(after, index), does: "add", about: index.name, ...told });
        }
        return steps;
    }

    const told: Pick<DesignStep, "loses" | "fails">[] = [];
    for (const column of changes.droppedColumns) {
        told.push(await droppedColumnLoss("sqlite", old, column, count));
    }
    for (const { before: was, after: column } of changes.keptColumns) {
        if (isComputed(column)) {
            told.push(await droppedColumnLoss("sqlite", old, { ...was, name: column.was! }, count));
            continue;
        }
        // Only in a strict table does ANY leave texts as they are.
        if (was.type !== column.type && !("strict" in after.options && /^any$/i.test(column.type))) {
            told.push(await typeChangeLoss("sqlite", old, column.was!, was.type, column.type, count));
        }
        if (was.nullable && !column.nullable) {
            told.push(await missingValues("sqlite", old, column.was!, count));
        }
    }
    for (const column of changes.addedColumns) {
        if (!column.nullable && column.value.from === "nothing") {
            told.push(await missingValues("sqlite", old, undefined, count, column.name));
        }
    }
    for (const part of [...indexes.added, ...changes.foreignKeys.added, ...changes.checks.added]) {
        told.push(await rowsAgainst("sqlite", changes, part, count));
    }
    const kept = after.indexes.filter((index) => !indexes.added.includes(index) && index.role !== "index");
    for (const index of kept) {
        told.push(await doubledByTypes(changes, index, count));
    }
    const [loses, fails] = (["loses", "fails"] as const).map((word) =>
        told
            .map((one) => one[word])
            .filter(Boolean)
            .join(" "),
    );
    const step = (sql: string, more: Partial<DesignStep> = {}): number => steps.push({ sql, does: "change", about: after.name, ...more });

    const between = await freeName(`${after.name}_new`, server);
    const triggers = await triggersAfter(before.name, after.name, renames, server);
    const [[written] = []] = await server.ask({
        text: "SELECT sql FROM sqlite_schema WHERE type = 'table' AND name = ?",
        parameters: [before.name],
    });
    const copied = copiedColumns(changes);
    // No row may replace another, whatever conflict clause the table's keys have.
    const copy = `INSERT OR ABORT INTO ${name(between)} (${copied.map(({ to }) => to).join(", ")}) SELECT ${copied.map(({ from }) => from).join(", ")} FROM ${name(after.name)}`;
    const more = {
        ...(loses && { loses }),
        ...(fails && { fails }),
        costs: "All rows are rewritten, and nobody can change the database in the meantime.",
    };
    // Otherwise rows of other tables that refer to this one could be deleted with the old table. A save has already done this, but the
    // statements may also be run as a script.
    step("PRAGMA foreign_keys = OFF");
    step(newTable({ ...after, name: between }, String(written)), copied.length === 0 ? more : {});
    if (copied.length > 0) {
        step(copy, more);
    }
    if (before.columns.some(counts) && after.columns.some(counts)) {
        // The numbers of deleted rows must not be used again.
        step(`DELETE FROM sqlite_sequence WHERE name = ${text(between)}`);
        step(`INSERT INTO sqlite_sequence (name, seq) SELECT ${text(between)}, seq FROM sqlite_sequence WHERE name = ${text(after.name)}`);
    }
    step(`DROP TABLE ${name(after.name)}`);
    // Views and other tables' triggers that refer to the table must keep its name.
    step("PRAGMA legacy_alter_table = ON");
    step(`ALTER TABLE ${name(between)} RENAME TO ${name(after.name)}`);
    step("PRAGMA legacy_alter_table = OFF");
    for (const sql of [...sqliteTableDdl.indexes(after), ...triggers]) {
        step(sql);
    }
    return steps;
}
