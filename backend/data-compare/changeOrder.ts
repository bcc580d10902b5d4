import { DatabaseSync } from "@photostructure/sqlite";
import type { Cell } from "../sessions/engineSession.ts";
import type { Difference } from "./differences.ts";
import { parentsFirst, referencesOf, rulesOf, type OrderedTable, type Values } from "./keyRules.ts";

/** A change with its place in the order. */
export interface OrderedChange {
    table: number;
    difference: Difference;
    /** Columns that can't have their final values yet, because rows need each other. A later change `completes` them. */
    without?: ReadonlySet<number>;
    /** Only sets the final values of these columns. */
    completes?: ReadonlySet<number>;
    /** Only sets these columns to NULL, so that another row can be deleted. */
    loosens?: ReadonlySet<number>;
}

/** Another change that must be made first. */
interface Wait {
    change: number;
    /** The column that causes the wait, if it can have another value for a while. */
    own?: number;
    /** The column of the other change, if it can have another value for a while. */
    theirs?: number;
}

interface Step {
    id: number;
    change: OrderedChange;
    /** The changes that must still be made first, and the one that is being waited for. */
    waits: Wait[];
    wait?: Wait | undefined;
    /** Columns that get their values later, and the changes that they wait for. */
    without: Map<number, Set<number>>;
}

type Role = "frees" | "gives" | "leaves";

/**
 * Stores which changes free, provide or stop using a value. SQLite keeps this in a temporary file and deletes it when the database is
 * closed.
 */
class ValueNotes {
    private readonly database = new DatabaseSync("", { returnArrays: true });
    private readonly add;
    private readonly find;

    public constructor() {
        this.database.exec(
            "pragma synchronous=off; pragma journal_mode=off; create table notes(text, role, change, free); create index found on notes(text, role); begin",
        );
        this.add = this.database.prepare("insert into notes values(?, ?, ?, ?)");
        this.find = this.database.prepare("select change, free from notes where text = ? and role = ?");
    }

    public note(text: string, role: Role, change: number, free: number | undefined): void {
        this.add.run(text, role, change, free ?? null);
    }

    public of(text: string, role: Role): { change: number; free?: number }[] {
        return (this.find.all(text, role) as unknown as [number, number | null][]).map(([change, free]) => ({
            change,
            ...(free !== null && { free }),
        }));
    }

    public close(): void {
        this.database.close();
    }
}

/**
 * Returns all changes in an order that the keys allow: new rows after the rows that they refer to, deleted rows after the rows that refer
 * to them, and a unique value only after the row that frees it. `holdsItself` says whether the server refuses to delete a row that refers to
 * itself.
 */
export function* changeOrder(tables: readonly OrderedTable[], holdsItself = false): Generator<OrderedChange> {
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
    /** Identifies a change by its own number and its table's. */
    const idOf = ({ table, difference }: OrderedChange): number => difference.number * tables.length + table;
    const changeOf = (id: number): OrderedChange => ({
        table: id % tables.length,
        difference: tables[id % tables.length]!.at(Math.floor(id / tables.length)),
    });
    const textOf = (table: number, { name, columns }: Values, values: readonly Cell[]): string | undefined => {
        const texts = columns.map((column) => (values[column] === null ? null : tables[table]!.keyTexts[column]!(values[column]!)));
        return texts.includes(null) ? undefined : `${name} ${JSON.stringify(texts)}`;
    };
    /** The values of a row before and after the change, if they differ. */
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
                    notes.note(text, role, id, values.free);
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
                    : notes.of(text, role).map(({ change: id, free }): Wait => ({
                          change: id,
                          ...(when === "after" && values.free !== undefined && { own: values.free }),
                          ...(role === "leaves" && free !== undefined && { theirs: free }),
                      }));
            });
        return [...find(unique, "after", "frees"), ...find(own, "after", "gives"), ...find(referred, "before", "leaves")];
    }

    const made = new Set<number>();
    const begun = new Set<number>();
    /** Values that a change couldn't set yet, by the changes that they wait for. */
    const late = new Map<number, { id: number; column: number; left: Set<number> }[]>();
    /** A change, followed by the ones that must be made before it, each waiting for the next. */
    const way: Step[] = [];
    const begin = (id: number, change: OrderedChange): void => {
        begun.add(id);
        way.push({ id, change, waits: waitsOf(change), without: new Map() });
    };

    function* make({ id, change, without }: Step): Generator<OrderedChange> {
        made.add(id);
        const lacking = [...without].flatMap(([column, waited]) => {
            const left = new Set([...waited].filter((other) => !made.has(other)));
            return left.size > 0 ? { id, column, left } : [];
        });
        yield { ...change, ...(lacking.length > 0 && { without: new Set(lacking.map(({ column }) => column)) }) };
        for (const lack of lacking) {
            lack.left.forEach((waited) => late.set(waited, [...(late.get(waited) ?? []), lack]));
        }
        for (const { id: other, column, left } of late.get(id) ?? []) {
            left.delete(id);
            if (left.size === 0) {
                yield { ...changeOf(other), completes: new Set([column]) };
            }
        }
        late.delete(id);
    }

    /**
     * Resolves changes that wait for each other: one of them gives up a value for a while. The changes after it are handled again later.
     */
    function* openCircle(from: number): Generator<OrderedChange> {
        const at = way.findLastIndex(({ wait }, step) => step >= from && (wait?.own ?? wait?.theirs) !== undefined);
        if (at >= 0) {
            way.splice(at + 1).forEach(({ id }) => begun.delete(id));
            const { change, own, theirs } = way[at]!.wait!;
            if (own === undefined) {
                yield { ...changeOf(change), loosens: new Set([theirs!]) };
            } else {
                const { without } = way[at]!;
                without.set(own, (without.get(own) ?? new Set()).add(change));
            }
        }
    }

    try {
        for (const change of plainOrder()) {
            note(change);
        }
        for (const first of plainOrder()) {
            if (!made.has(idOf(first))) {
                begin(idOf(first), first);
            }
            for (let step = way.at(-1); step; step = way.at(-1)) {
                step.wait = step.waits.pop();
                const next = step.wait?.change;
                if (next === undefined) {
                    way.pop();
                    yield* make(step);
                } else if (next === step.id) {
                    const { theirs } = step.wait!;
                    if (holdsItself && theirs !== undefined) {
                        yield { ...step.change, loosens: new Set([theirs]) };
                    }
                } else if (!made.has(next)) {
                    if (begun.has(next)) {
                        yield* openCircle(way.findIndex(({ id }) => id === next));
                    } else {
                        begin(next, changeOf(next));
                    }
                }
            }
        }
    } finally {
        notes.close();
    }
}
