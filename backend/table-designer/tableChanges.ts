import { isDeepStrictEqual } from "node:util";
import type { Check, Column, ForeignKey, Index, Table } from "../metaInfo/schemaModel.ts";
import type { DesignColumn, TableDesign } from "./designTypes.ts";

/** What becomes of the keys, indexes or checks of a table. */
export interface PartChanges<Part> {
    dropped: Part[];
    renamed: { from: string; part: Part }[];
    added: Part[];
}

export interface ColumnChange {
    /** As it was, but under its new name. */
    before: Column;
    after: DesignColumn;
}

/** What parts two designs of one table. Whatever stood there before is told by the columns' new names. */
export interface TableChanges {
    before: Table;
    after: TableDesign;
    droppedColumns: Column[];
    /** In an order in which no name is taken; those that change places go by a third name. */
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
    const renamed: PartChanges<Part>["renamed"] = [];
    const added = unlike.filter((part) => {
        const same =
            part.name === "" ? undefined : take((other) => other.name !== "" && isDeepStrictEqual(withoutName(other), withoutName(part)));
        if (same && same.name !== part.name) {
            renamed.push({ from: same.name, part });
        }
        return !same;
    });
    return { dropped: gone, renamed, added };
}

function renamesInOrder(renames: { from: string; to: string }[], taken: ReadonlySet<string>): { from: string; to: string }[] {
    const waiting = [...renames];
    const sorted: { from: string; to: string }[] = [];
    while (waiting.length > 0) {
        const free = waiting.findIndex(({ to }) => !waiting.some(({ from }) => from === to));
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

/** Types in an expression, some of which make good names of columns. */
const typesIn =
    /::\s*(?:(?:character|bit) varying|double precision|time(?:stamp)?(?:\(\d\))? with(?:out)? time zone|[\w".]+)|\bas\s+\w+|\bconvert\(\[?\w+\]?/gi;

/** Whether an expression speaks of a column. Names of functions don't count, nor what stands in texts. */
export function mentions(expression: string, column: string): boolean {
    const names = expression
        .replaceAll(typesIn, "(")
        .matchAll(/'(?:[^']|'')*'|"((?:[^"]|"")+)"|`((?:[^`]|``)+)`|\[([^\]]+)\]|([\p{L}_][\p{L}\p{N}_$#@]*)(?!\s*\()/gu);
    return [...names].some(
        ([, double, back, bracket, plain]) =>
            double?.replaceAll('""', '"') === column
            || back?.replaceAll("``", "`") === column
            || bracket === column
            || plain?.toLowerCase() === column.toLowerCase(),
    );
}

/** Whether a column is computed from one of these. */
export const computesFrom = ({ after: { value } }: ColumnChange, columns: readonly string[]): boolean =>
    value.from === "expression" && columns.some((column) => mentions(value.expression, column));

/** What belongs to a table and speaks of a column, by what people call it. */
export const usesColumn = {
    index: ({ parts, options }: Index, column: string): boolean =>
        parts.some((part) => (part.isExpression ? mentions(part.column, column) : part.column === column))
        || mentions(`${options.where ?? ""} ${options.definition ?? ""}`, column),
    foreignKey: ({ columns }: ForeignKey, column: string): boolean => columns.includes(column),
    check: ({ expression }: Check, column: string): boolean => mentions(expression, column),
};

/** Fails with a sentence where the design can't be a table. `dropped` are the columns that go; there are none for a new table. */
export function verify({ name, columns, indexes, foreignKeys, checks }: TableDesign, dropped?: readonly string[]): void {
    if (name.trim() === "") {
        throw new Error("The table has no name yet.");
    }
    // PostgreSQL has tables without columns, which may stay as they are.
    if (columns.length === 0 && dropped?.length !== 0) {
        throw new Error("The table has no column yet.");
    }
    const nameless = columns.findIndex((column) => column.name === "");
    if (nameless >= 0) {
        throw new Error(`Column ${nameless + 1} has no name yet.`);
    }
    const names = columns.map((column) => column.name);
    const twice = duplicate(names);
    if (twice !== undefined) {
        throw new Error(`Two columns are called ${twice}.`);
    }
    const users = [
        ...indexes.map((index) => ({
            called: index.name ? `The ${index.role} ${index.name}` : `The ${index.role}`,
            named: index.parts.filter(({ isExpression }) => !isExpression).map(({ column }) => column),
            uses: (column: string) => usesColumn.index(index, column),
        })),
        ...foreignKeys.map((key) => ({
            called: `The foreign key to ${key.targetTable}`,
            named: key.columns,
            uses: (column: string) => usesColumn.foreignKey(key, column),
        })),
        ...checks.map((check) => ({
            called: check.name ? `The check ${check.name}` : `The check ${check.expression}`,
            named: [],
            uses: (column: string) => usesColumn.check(check, column),
        })),
    ];
    for (const { called, named, uses } of users) {
        if (named.includes("")) {
            throw new Error(`${called} has no column yet.`);
        }
        const lost = named.find((column) => !names.includes(column)) ?? dropped?.find((column) => !names.includes(column) && uses(column));
        if (lost !== undefined) {
            throw new Error(`${called} uses ${lost}, which isn't a column of the table. Choose another one, or drop it, too.`);
        }
    }
}

/** The server's own name for a part may change with it, the user's may not. */
const ownNames = <Part extends { name: string; named: boolean }>(before: readonly Part[], after: readonly Part[]): Part[] =>
    after.map((part) => (before.some(({ name }) => name === part.name) ? part : { ...part, named: part.name !== "" }));

const indexesWith = (indexes: readonly Index[], rename: (name: string) => string): Index[] =>
    indexes.map((index) => ({
        ...index,
        parts: index.parts.map((part) => (part.isExpression ? part : { ...part, column: rename(part.column) })),
    }));

/** `before` as the catalog has it. */
export function tableChanges(before: Table, after: TableDesign): TableChanges {
    const newNames = new Map(after.columns.flatMap(({ was, name }) => (was === undefined ? [] : [[was, name]])));
    const names = new Set(after.columns.map(({ name }) => name));
    /** Whoever still calls a column by its old name means the same one. */
    const known = (name: string): string => (names.has(name) ? name : (newNames.get(name) ?? name));
    const renamed = (name: string): string => newNames.get(name) ?? name;
    const keysWith = (keys: readonly ForeignKey[], table: Table | TableDesign, rename: (name: string) => string): ForeignKey[] =>
        keys.map((key) => {
            const isOwn = key.targetTable === table.name && key.targetSchema === table.schema;
            return {
                ...key,
                columns: key.columns.map(rename),
                ...(isOwn && { targetTable: after.name, targetColumns: key.targetColumns.map(rename) }),
            };
        });
    const design: TableDesign = {
        ...after,
        indexes: indexesWith(ownNames(before.indexes, after.indexes), known),
        foreignKeys: keysWith(ownNames(before.foreignKeys, after.foreignKeys), before, known),
        checks: ownNames(before.checks, after.checks),
    };
    const byName = new Map(before.columns.map((column) => [column.name, column]));
    const droppedColumns = before.columns.filter(({ name }) => !newNames.has(name));
    verify(
        design,
        droppedColumns.map(({ name }) => name),
    );
    const renames = [...newNames].filter(([from, to]) => from !== to && byName.has(from)).map(([from, to]) => ({ from, to }));
    return {
        before,
        after: design,
        droppedColumns,
        columnNames: renamesInOrder(renames, new Set([...byName.keys(), ...names])),
        keptColumns: design.columns.flatMap((column) => {
            const old = column.was === undefined ? undefined : byName.get(column.was);
            return old ? [{ before: { ...old, name: column.name }, after: column }] : [];
        }),
        addedColumns: design.columns.filter(({ was }) => was === undefined || !byName.has(was)),
        indexes: partChanges(indexesWith(before.indexes, renamed), design.indexes),
        foreignKeys: partChanges(keysWith(before.foreignKeys, before, renamed), design.foreignKeys),
        checks: partChanges(before.checks, design.checks),
    };
}

/**
 * Has columns dropped and made again where the engine can't change them, and with them what would be lost on the way. They must
 * be without values of their own.
 */
export function withColumnsMadeAnew(changes: TableChanges, isMadeAnew: (change: ColumnChange) => boolean): TableChanges {
    const anew = changes.keptColumns.filter(isMadeAnew);
    if (anew.length === 0) {
        return changes;
    }
    return {
        ...withPartsMadeAnew(
            changes,
            anew.map(({ after }) => after.name),
        ),
        keptColumns: changes.keptColumns.filter((change) => !anew.includes(change)),
        droppedColumns: [...changes.droppedColumns, ...anew.map(({ before, after }) => ({ ...before, name: after.was! }))],
        columnNames: changes.columnNames.filter(({ from }) => !anew.some(({ after }) => after.was === from)),
        addedColumns: [...changes.addedColumns, ...anew.map(({ after }) => after)],
    };
}

/** Has everything dropped and made again that uses one of the columns, by their new names. */
export function withPartsMadeAnew(changes: TableChanges, names: readonly string[]): TableChanges {
    const again = <Part extends object>(parts: PartChanges<Part>, all: readonly Part[], uses: (part: Part, column: string) => boolean) => {
        const kept = all.filter((part) => !parts.added.includes(part) && names.some((name) => uses(part, name)));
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
