import { isDeepStrictEqual } from "node:util";
import type { EngineId } from "../../language/engines.ts";
import { isCutName } from "../../language/sqlNames.ts";
import type { Check, Column, ForeignKey, Index, Table } from "../metaInfo/schemaModel.ts";
import { droppedName, idSign, mentions, renamedParts, type Renames } from "./columnsInSql.ts";
import type { DesignColumn, TableDesign } from "./designTypes.ts";

/** How the keys, indexes or checks of a table change. */
export interface PartChanges<Part> {
    dropped: Part[];
    renamed: { from: string; part: Part }[];
    added: Part[];
}

export interface ColumnChange {
    /** The old column under its new name. */
    before: Column;
    after: DesignColumn;
}

/** The differences between two designs of a table. The old parts use the new names of columns. */
export interface TableChanges {
    engine: EngineId;
    before: Table;
    after: TableDesign;
    droppedColumns: Column[];
    /** Ordered so that each new name is free. Columns that swap names use a temporary one. */
    columnNames: { from: string; to: string }[];
    keptColumns: ColumnChange[];
    addedColumns: DesignColumn[];
    indexes: PartChanges<Index>;
    foreignKeys: PartChanges<ForeignKey>;
    checks: PartChanges<Check>;
}

const withoutName = <Part extends { name: string; named: boolean }>(part: Part): Omit<Part, "name" | "named"> => ({
    ...part,
    name: "",
    named: false,
});

function partChanges<Part extends { name: string; named: boolean }>(before: readonly Part[], after: readonly Part[]): PartChanges<Part> {
    const gone = [...before];
    const take = (fits: (part: Part) => boolean): Part | undefined => {
        const at = gone.findIndex(fits);
        return at < 0 ? undefined : gone.splice(at, 1)[0];
    };
    const unlike = after.filter((part) => !take((other) => isDeepStrictEqual(other, part)));
    const waiting: { same: Part; part: Part }[] = [];
    const added = unlike.filter((part) => {
        const same =
            part.name === "" ? undefined : take((other) => other.name !== "" && isDeepStrictEqual(withoutName(other), withoutName(part)));
        if (same && same.name !== part.name) {
            waiting.push({ same, part });
        }
        return !same;
    });
    const renamed: PartChanges<Part>["renamed"] = [];
    while (waiting.length > 0) {
        const free = waiting.findIndex(({ part }) => !waiting.some(({ same }) => same.name === part.name));
        const [{ same, part }] = waiting.splice(Math.max(free, 0), 1) as [(typeof waiting)[number]];
        if (free >= 0) {
            renamed.push({ from: same.name, part });
        } else {
            // The parts swap names, so one of them is recreated.
            gone.push(same);
            added.push(part);
        }
    }
    return { dropped: gone, renamed, added };
}

function renamesInOrder(renames: { from: string; to: string }[], taken: ReadonlySet<string>): { from: string; to: string }[] {
    const waiting = [...renames];
    const sorted: { from: string; to: string }[] = [];
    while (waiting.length > 0) {
        // Some servers don't distinguish names that differ only in case.
        const free = waiting.findIndex(
            ({ from: own, to }) => !waiting.some(({ from }) => from !== own && from.toLowerCase() === to.toLowerCase()),
        );
        if (free >= 0) {
            sorted.push(...waiting.splice(free, 1));
        } else {
            const [first] = waiting.splice(0, 1);
            let between = `${first!.from}_`;
            while (taken.has(between)) {
                between += "_";
            }
            sorted.push({ from: first!.from, to: between });
            waiting.push({ from: between, to: first!.to });
        }
    }
    return sorted;
}

const duplicate = (names: readonly string[]): string | undefined => names.find((name, at) => names.indexOf(name) !== at);

/** Whether a column is or was computed from one of these columns. */
export const computesFrom = (engine: EngineId, { before, after }: ColumnChange, columns: readonly string[]): boolean =>
    [before, after].some(
        ({ value }) => value.from === "expression" && columns.some((column) => mentions(engine, value.expression, column)),
    );

/** Whether a column was computed from a dropped one, so that the server would refuse to drop it. */
export const computedFromDropped = ({ engine, after, droppedColumns }: TableChanges, { before: { value } }: ColumnChange): boolean =>
    value.from === "expression"
    && droppedColumns.some(({ name }) =>
        mentions(engine, value.expression, after.columns.some((column) => column.name === name) ? idSign + name : name),
    );

/** Whether a part of the table uses a column, by the column's current name. */
export const usesColumn = {
    index: (engine: EngineId, { parts, options }: Index, column: string): boolean =>
        parts.some((part) => (part.isExpression ? mentions(engine, part.column, column) : part.column === column))
        || mentions(engine, `${options.where ?? ""} ${options.definition ?? ""}`, column),
    foreignKey: (_: EngineId, { columns }: ForeignKey, column: string): boolean => columns.includes(column),
    check: (engine: EngineId, { expression }: Check, column: string): boolean => mentions(engine, expression, column),
};

/** The parts that are still there when columns are renamed. */
export const leftParts = <Part extends { name: string }>(before: readonly Part[], dropped: readonly Part[]): Part[] =>
    before.filter(({ name }) => !dropped.some((part) => part.name === name));

/** Throws a sentence if the design isn't a valid table. `dropped` are the dropped columns; undefined for a new table. */
export function verify(
    engine: EngineId,
    { schema, name, comment, columns, indexes, foreignKeys, checks }: TableDesign,
    dropped?: readonly string[],
): void {
    if (name.trim() === "") {
        throw new Error("The table has no name yet.");
    }
    // PostgreSQL allows tables without columns, and an existing one may stay that way.
    if (columns.length === 0 && dropped?.length !== 0) {
        throw new Error("The table has no columns yet.");
    }
    const nameless = columns.findIndex((column) => column.name === "");
    if (nameless >= 0) {
        throw new Error(`Column ${nameless + 1} has no name yet.`);
    }
    const names = columns.map((column) => column.name);
    const tooLong = [name, ...names, ...[...indexes, ...foreignKeys, ...checks].map((part) => part.name)].find((other) =>
        isCutName(engine, other),
    );
    if (tooLong !== undefined) {
        throw new Error(`The name ${tooLong} is too long for PostgreSQL. Enter a shorter one.`);
    }
    const twice = duplicate(names);
    if (twice !== undefined) {
        throw new Error(`Two columns are called ${twice}.`);
    }
    // MySQL would store a question mark.
    const [unstored] = /[\u{10000}-\u{10FFFF}]/u.exec([comment, ...columns.map((column) => column.comment)].join("\n")) ?? [];
    if (engine === "mysql" && unstored !== undefined) {
        throw new Error(`The server can't store ${unstored} in a comment.`);
    }
    const users = [
        ...indexes.map((index) => ({
            called: index.name ? `The ${index.role} ${index.name}` : `The ${index.role}`,
            named: index.parts.filter(({ isExpression }) => !isExpression).map(({ column }) => column),
            uses: (column: string) => usesColumn.index(engine, index, column),
        })),
        ...foreignKeys.map((key) => ({
            called: `The foreign key to ${key.targetTable}`,
            named: key.columns,
            uses: (column: string) =>
                usesColumn.foreignKey(engine, key, column)
                || (key.targetTable === name && key.targetSchema === schema && key.targetColumns.includes(column)),
        })),
        ...columns.map((own) => ({
            called: own.name,
            named: [],
            // Only in MySQL can a default use columns.
            uses: (column: string) =>
                (own.value.from === "expression" || (engine === "mysql" && own.value.from === "default"))
                && mentions(engine, own.value.expression, column),
        })),
        ...checks.map((check) => ({
            called: check.name ? `The check ${check.name}` : `The check ${check.expression}`,
            named: [],
            uses: (column: string) => usesColumn.check(engine, check, column),
        })),
    ];
    for (const { called, named, uses } of users) {
        if (named.includes("")) {
            throw new Error(`${called} has no column yet.`);
        }
        const lost = named.find((column) => !names.includes(column)) ?? dropped?.find((column) => !names.includes(column) && uses(column));
        if (lost !== undefined) {
            throw new Error(`${called} uses ${lost}, which isn't a column of the table. Choose another one, or drop it as well.`);
        }
        const replaced = dropped?.find((column) => uses(droppedName(column)));
        if (replaced !== undefined) {
            throw new Error(
                `${called} uses the old ${replaced}, which will be dropped. Change it to use another column, or drop it as well.`,
            );
        }
    }
}

/** A name that the server generated may change with the part. A name that the user chose may not. */
const ownNames = <Part extends { name: string; named: boolean }>(before: readonly Part[], after: readonly Part[]): Part[] =>
    after.map((part) => (before.some(({ name }) => name === part.name) ? part : { ...part, named: part.name !== "" }));

/** Returns a table's parts with new names for the columns and the table itself. */
function renamedTable<Own extends Table | TableDesign>(engine: EngineId, table: Own, own: Table, name: string, renames: Renames): Own {
    const parts = renamedParts(engine, renames);
    return {
        ...table,
        columns: table.columns.map((column) => parts.column(column)),
        indexes: table.indexes.map(parts.index),
        foreignKeys: table.foreignKeys.map((key) => {
            const isOwn = key.targetTable === own.name && key.targetSchema === own.schema;
            return { ...parts.foreignKey(key, isOwn), ...(isOwn && { targetTable: name }) };
        }),
        checks: table.checks.map(parts.check),
    };
}

const isComputed = ({ value }: Column): boolean => value.from === "expression";

/** `before` is the table from the catalog. The result uses the new names of columns throughout. */
export function tableChanges(engine: EngineId, before: Table, after: TableDesign): TableChanges {
    const isTaken = ({ targetSchema, targetTable }: ForeignKey): boolean => targetTable === after.name && targetSchema === after.schema;
    if (before.name !== after.name && before.foreignKeys.some(isTaken)) {
        throw new Error(`There is another table called ${after.name}.`);
    }
    const byName = new Map(before.columns.map((column) => [column.name, column]));
    const names = new Set(after.columns.map(({ name }) => name));
    const kept = after.columns.filter(({ was }) => was !== undefined && byName.has(was));
    const renames = new Map(kept.filter(({ was, name }) => was !== name).map(({ was, name }) => [was!, name]));
    // If no other column has taken an old name, that name still means the same column.
    const left = new Map([...renames].filter(([was]) => !names.has(was)));
    const design = renamedTable(
        engine,
        {
            ...after,
            indexes: ownNames(before.indexes, after.indexes),
            foreignKeys: ownNames(before.foreignKeys, after.foreignKeys),
            checks: ownNames(before.checks, after.checks),
        },
        before,
        after.name,
        left,
    );
    const gone = before.columns.filter(({ name }) => !kept.some(({ was }) => was === name));
    // A column can't be dropped while another one is computed from it.
    const droppedColumns = [...gone.filter(isComputed).toReversed(), ...gone.filter((column) => !isComputed(column))];
    // A part that used a dropped column has changed if it now uses a new column with the same name.
    const replaced = droppedColumns.filter(({ name }) => names.has(name)).map(({ name }) => [name, idSign + name] as const);
    const old = renamedTable(engine, before, before, after.name, new Map([...renames, ...replaced]));
    const oldColumns = new Map(before.columns.map(({ name }, at) => [name, old.columns[at]!]));
    verify(
        engine,
        design,
        droppedColumns.map(({ name }) => name),
    );
    return {
        engine,
        before,
        after: design,
        droppedColumns,
        columnNames: renamesInOrder(
            [...renames].map(([from, to]) => ({ from, to })),
            new Set([...byName.keys(), ...names]),
        ),
        keptColumns: design.columns.flatMap((column) => {
            const own = column.was === undefined ? undefined : oldColumns.get(column.was);
            return own ? [{ before: { ...own, name: column.name }, after: column }] : [];
        }),
        addedColumns: design.columns.filter(({ was }) => was === undefined || !byName.has(was)),
        indexes: partChanges(old.indexes, design.indexes),
        foreignKeys: partChanges(old.foreignKeys, design.foreignKeys),
        checks: partChanges(old.checks, design.checks),
    };
}

/** The old column of one that is recreated. Values that won't be computed again are lost like any others. */
const droppedColumn = ({ before, after }: ColumnChange): Column => ({
    ...before,
    name: after.was!,
    value: isComputed(after) ? before.value : { from: "nothing" },
});

/**
 * Drops and recreates columns that the engine can't change, and the parts that would be lost with them. These columns must not have values
 * of their own.
 */
export function withColumnsMadeAnew(changes: TableChanges, isMadeAnew: (change: ColumnChange) => boolean): TableChanges {
    const anew = changes.keptColumns.filter(isMadeAnew);
    if (anew.length === 0) {
        return changes;
    }
    const gone = new Set(anew.map(({ after }) => after.was!));
    return {
        ...withPartsMadeAnew(
            changes,
            anew.map(({ after }) => after.name),
        ),
        keptColumns: changes.keptColumns.filter((change) => !anew.includes(change)),
        // A column can't be dropped while another one is computed from it.
        droppedColumns: [
            ...anew.filter(({ before }) => isComputed(before)).map(droppedColumn),
            ...changes.droppedColumns,
            ...anew.filter(({ before }) => !isComputed(before)).map(droppedColumn),
        ],
        // A column that swaps names has two renames.
        columnNames: changes.columnNames.filter(({ from, to }) => !gone.has(from) || !gone.add(to)),
        addedColumns: [...changes.addedColumns, ...anew.map(({ after }) => after)],
    };
}

/** Drops and recreates everything that uses one of the columns, given by their new names, or only the parts that are `inTheWay`. */
export function withPartsMadeAnew(
    changes: TableChanges,
    names: readonly string[],
    inTheWay: (part: Index | ForeignKey | Check) => boolean = () => true,
): TableChanges {
    const again = <Part extends Index | ForeignKey | Check>(
        parts: PartChanges<Part>,
        all: readonly Part[],
        uses: (engine: EngineId, part: Part, column: string) => boolean,
    ) => {
        const kept = all.filter(
            (part) => !parts.added.includes(part) && inTheWay(part) && names.some((name) => uses(changes.engine, part, name)),
        );
        const renamed = parts.renamed.filter(({ part }) => !kept.includes(part));
        const old = (part: Part): Part => {
            const rename = parts.renamed.find((entry) => entry.part === part);
            return rename ? { ...part, name: rename.from } : part;
        };
        return { dropped: [...parts.dropped, ...kept.map(old)], renamed, added: [...parts.added, ...kept] };
    };
    return {
        ...changes,
        indexes: again(changes.indexes, changes.after.indexes, usesColumn.index),
        foreignKeys: again(changes.foreignKeys, changes.after.foreignKeys, usesColumn.foreignKey),
        checks: again(changes.checks, changes.after.checks, usesColumn.check),
    };
}
