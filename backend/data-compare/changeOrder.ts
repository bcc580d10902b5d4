import { DatabaseSync } from "@photostructure/sqlite";
import type { Table } from "../metaInfo/schemaModel.ts";
import type { Cell } from "../sessions/engineSession.ts";
import type { DifferenceKind } from "./compareTypes.ts";
import type { Difference } from "./differences.ts";

/** A table whose rows change, and its changes. */
export interface OrderedTable {
    table: Table;
    /** The names of the matched columns. */
    columns: readonly string[];
    /** The numbers of those by which rows are known. */
    key: readonly number[];
    /** Texts that are equal where the values are. */
    keyTexts: readonly ((value: NonNullable<Cell>) => string)[];
    /** Those of a kind that shall be made, in their order. */
    ofKind(kind: DifferenceKind): Iterable<Difference>;
    at(number: number): Difference;
}

/** A change in its turn. */
export interface OrderedChange {
    table: number;
    difference: Difference;
    /** Columns that must be NULL at first, since rows need each other. They get their values by `completes`. */
    without?: ReadonlySet<number>;
    /** Only gives those columns their values. */
    completes?: ReadonlySet<number>;
    /** Only makes those columns NULL, so that another row can go. */
    loosens?: ReadonlySet<number>;
}

/** Values that a row has: those of a unique key, of a reference, or those that others refer to. */
interface Values {
    /** The same for a reference and for what it refers to. */
    name: string;
    columns: number[];
    /** Whether each may be NULL. */
    mayBeNull: boolean;
}

interface Rules {
    unique: Values[];
    references: Values[];
    referred: Values[];
}

const isSame = (one: string, other: string): boolean => one.toLowerCase() === other.toLowerCase();

/** The columns' numbers; nothing when one isn't compared. */
function numbersOf({ columns }: OrderedTable, names: readonly string[]): number[] | undefined {
    const numbers = names.map((name) => columns.indexOf(name));
    return numbers.length > 0 && !numbers.includes(-1) ? numbers : undefined;
}

const primaryKey = ({ indexes }: Table): string[] =>
    indexes.find(({ role }) => role === "primary key")?.parts.map(({ column }) => column) ?? [];

interface Reference {
    child: number;
    parent: number;
    own: number[];
    referred: number[];
}

function referencesOf(tables: readonly OrderedTable[]): Reference[] {
    return tables.flatMap((child, at) =>
        child.table.foreignKeys.flatMap(({ columns, targetSchema, targetTable, targetColumns }): Reference[] => {
            const parent = tables.findIndex(({ table }) => table.schema === targetSchema && isSame(table.name, targetTable));
            const names = targetColumns.some((name) => name !== "") ? targetColumns : parent < 0 ? [] : primaryKey(tables[parent]!.table);
            const [own, referred] = [numbersOf(child, columns), parent < 0 ? undefined : numbersOf(tables[parent]!, names)];
            return own && referred ? [{ child: at, parent, own, referred }] : [];
        }),
    );
}

/** Tables that others refer to come first, as far as they don't refer to each other. */
function parentsFirst(count: number, references: readonly Reference[]): number[] {
    const order: number[] = [];
    const met = new Set<number>();
    const visit = (table: number): void => {
        if (!met.has(table)) {
            met.add(table);
            references.filter(({ child }) => child === table).forEach(({ parent }) => visit(parent));
            order.push(table);
        }
    };
    Array.from({ length: count }, (_, table) => visit(table));
    return order;
}

const referenceName = ({ parent, referred }: Reference): string => `row ${parent} ${referred.join()}`;

function rulesOf(tables: readonly OrderedTable[], references: readonly Reference[]): Rules[] {
    return tables.map((ordered, at): Rules => {
        const { table } = ordered;
        const mayBeNull = (columns: readonly number[]): boolean =>
            columns.every((column) => table.columns.find(({ name }) => name === ordered.columns[column])?.nullable ?? false);
        const referred = new Map(
            references.filter(({ parent }) => parent === at).map((reference) => [referenceName(reference), reference.referred]),
        );
        return {
            unique: table.indexes.flatMap(({ role, parts, options }, index) => {
                const isWhole =
                    role !== "index"
                    && role !== "exclusion"
                    && options.where === undefined
                    && parts.every(({ isExpression }) => !isExpression);
                const columns = isWhole
                    ? numbersOf(
                          ordered,
                          parts.filter((part) => part.options.include === undefined).map(({ column }) => column),
                      )
                    : undefined;
                // Rows of another key can't have the same values there.
                const isFree = columns && !ordered.key.every((column) => columns.includes(column));
                return isFree ? { name: `unique ${at} ${index}`, columns, mayBeNull: mayBeNull(columns) } : [];
            }),
            references: references
                .filter(({ child }) => child === at)
                .map((reference) => ({ name: referenceName(reference), columns: reference.own, mayBeNull: mayBeNull(reference.own) })),
            referred: [...referred].map(([name, columns]) => ({ name, columns, mayBeNull: false })),
        };
    });
}

/** What a change must wait for. */
interface Wait {
    change: number;
    /** The columns that make it wait, if they may be NULL meanwhile. */
    columns?: number[];
    /** Those of the change that it waits for. */
    theirs?: number[];
}

type Role = "frees" | "gives" | "leaves";

/** Remembers which changes free, give and leave which values, in a file of the system's that goes with its last user. */
class ValueNotes {
    private readonly database = new DatabaseSync("", { returnArrays: true });
    private readonly add;
    private readonly find;

    public constructor() {
        this.database.exec(
            "pragma synchronous=off; pragma journal_mode=off; create table notes(text, role, change, columns, primary key(text, role, change)) without rowid; begin",
        );
        this.add = this.database.prepare("insert or ignore into notes values(?, ?, ?, ?)");
        this.find = this.database.prepare("select change, columns from notes where text = ? and role = ?");
    }

    public note(text: string, role: Role, change: number, columns: readonly number[] | undefined): void {
        this.add.run(text, role, change, columns?.join() ?? null);
    }

    public of(text: string, role: Role): { change: number; columns?: number[] }[] {
        return (this.find.all(text, role) as unknown as [number, string | null][]).map(([change, columns]) => ({
            change,
            ...(columns !== null && { columns: columns.split(",").map(Number) }),
        }));
    }

    public close(): void {
        this.database.close();
    }
}

/**
 * All changes in an order that the keys allow: new rows after those that they refer to, deleted ones after those that refer to
 * them, and a value that must be unique after the row that gives it free.
 */
export function* changeOrder(tables: readonly OrderedTable[]): Generator<OrderedChange> {
    const references = referencesOf(tables);
    const order = parentsFirst(tables.length, references);
    function* plainOrder(): Generator<OrderedChange> {
        for (const kind of ["missing", "changed", "extra"] as const) {
            for (const table of kind === "extra" ? order.toReversed() : order) {
                for (const difference of tables[table]!.ofKind(kind)) {
                    yield { table, difference };
                }
            }
        }
    }
    const rules = rulesOf(tables, references);
    const place = new Map(order.map((table, at) => [table, at]));
    const isPlain =
        rules.every(({ unique }) => unique.length === 0) && references.every(({ child, parent }) => place.get(parent)! < place.get(child)!);
    if (isPlain) {
        yield* plainOrder();
        return;
    }

    const notes = new ValueNotes();
    /** A change is known by its number and its table's. */
    const idOf = ({ table, difference }: OrderedChange): number => difference.number * tables.length + table;
    const changeOf = (id: number): OrderedChange => ({
        table: id % tables.length,
        difference: tables[id % tables.length]!.at(Math.floor(id / tables.length)),
    });
    const textOf = (table: number, { name, columns }: Values, values: readonly Cell[]): string | undefined => {
        const texts = columns.map((column) => (values[column] === null ? null : tables[table]!.keyTexts[column]!(values[column]!)));
        return texts.includes(null) ? undefined : `${name} ${JSON.stringify(texts)}`;
    };
    /** What a row has before and after the change, where that isn't the same. */
    const turnsOf = ({ table, difference: { kind, own, wanted } }: OrderedChange, values: Values): { before?: string; after?: string } => {
        const before = kind === "missing" ? undefined : textOf(table, values, own);
        const after = kind === "extra" ? undefined : textOf(table, values, wanted);
        return before === after ? {} : { ...(before !== undefined && { before }), ...(after !== undefined && { after }) };
    };

    function note(change: OrderedChange): void {
        const id = idOf(change);
        const { unique, references: own, referred } = rules[change.table]!;
        const noteAll = (all: Values[], when: "before" | "after", role: Role): void => {
            for (const values of all) {
                const text = turnsOf(change, values)[when];
                if (text !== undefined) {
                    notes.note(text, role, id, values.mayBeNull ? values.columns : undefined);
                }
            }
        };
        noteAll(unique, "before", "frees");
        noteAll(referred, "after", "gives");
        noteAll(own, "before", "leaves");
    }

    function waitsOf(change: OrderedChange): Wait[] {
        const { unique, references: own, referred } = rules[change.table]!;
        const find = (all: Values[], when: "before" | "after", role: Role): Wait[] =>
            all.flatMap((values) => {
                const text = turnsOf(change, values)[when];
                return text === undefined
                    ? []
                    : notes.of(text, role).map(({ change: id, columns }): Wait => ({
                          change: id,
                          ...(when === "after" && values.mayBeNull && { columns: values.columns }),
                          ...(role === "leaves" && columns && { theirs: columns }),
                      }));
            });
        return [...find(unique, "after", "frees"), ...find(own, "after", "gives"), ...find(referred, "before", "leaves")];
    }

    try {
        for (const change of plainOrder()) {
            note(change);
        }
        const made = new Set<number>();
        const begun = new Set<number>();
        /** Changes that still lack values, with those columns. */
        const incomplete: [id: number, columns: Set<number>][] = [];
        for (const first of plainOrder()) {
            const way = made.has(idOf(first))
                ? []
                : [{ id: idOf(first), change: first, waits: waitsOf(first), without: new Set<number>() }];
            way.forEach(({ id }) => begun.add(id));
            for (let last = way.at(-1); last; last = way.at(-1)) {
                const { id, change, waits, without } = last;
                const wait = waits.pop();
                if (!wait) {
                    way.pop();
                    made.add(id);
                    yield { ...change, ...(without.size > 0 && { without }) };
                    if (without.size > 0) {
                        incomplete.push([id, without]);
                    }
                } else if (wait.change !== id && !made.has(wait.change)) {
                    if (!begun.has(wait.change)) {
                        const next = changeOf(wait.change);
                        begun.add(wait.change);
                        way.push({ id: wait.change, change: next, waits: waitsOf(next), without: new Set() });
                    } else if (wait.columns) {
                        // Both wait for each other.
                        wait.columns.forEach((column) => without.add(column));
                    } else if (wait.theirs) {
                        yield { ...changeOf(wait.change), loosens: new Set(wait.theirs) };
                    }
                }
            }
            if (incomplete.length > 0) {
                for (const [id, columns] of incomplete.splice(0)) {
                    yield { ...changeOf(id), completes: columns };
                }
            }
        }
    } finally {
        notes.close();
    }
}
