import type { Table } from "../metaInfo/schemaModel.ts";
import type { Cell } from "../sessions/engineSession.ts";
import type { DifferenceKind } from "./compareTypes.ts";
import type { Difference } from "./differences.ts";

/** A table and the changes of its rows. */
export interface OrderedTable {
    table: Table;
    /** The names of the matched columns. */
    columns: readonly string[];
    /** The numbers of the key columns. */
    key: readonly number[];
    /** Whether the database may treat different keys as equal, because it ignores the case of texts. */
    foldsKey: boolean;
    /** Convert values to texts that are equal if the values are. */
    keyTexts: readonly ((value: NonNullable<Cell>) => string)[];
    /** The ticked changes of a kind, in their original order. */
    ofKind(kind: DifferenceKind): Iterable<Difference>;
    at(number: number): Difference;
}

/** The columns of a unique key, of a reference, or of the key that others refer to. */
export interface Values {
    /** The same name for a reference and for the key that it refers to. */
    name: string;
    columns: number[];
    /** A column that can have another value for a while. */
    free?: number;
}

export interface Rules {
    unique: Values[];
    references: Values[];
    referred: Values[];
}

const isSame = (one: string, other: string): boolean => one.toLowerCase() === other.toLowerCase();

/** The numbers of the columns, or undefined if one of them isn't compared. */
function numbersOf({ columns }: OrderedTable, names: readonly string[]): number[] | undefined {
    const numbers = names.map((name) => columns.indexOf(name));
    return numbers.length > 0 && !numbers.includes(-1) ? numbers : undefined;
}

const primaryKey = ({ indexes }: Table): string[] =>
    indexes.find(({ role }) => role === "primary key")?.parts.map(({ column }) => column) ?? [];

export interface Reference {
    child: number;
    parent: number;
    own: number[];
    referred: number[];
}

export function referencesOf(tables: readonly OrderedTable[]): Reference[] {
    return tables.flatMap((child, at) =>
        child.table.foreignKeys.flatMap(({ columns, targetSchema, targetTable, targetColumns }): Reference[] => {
            const parent = tables.findIndex(({ table }) => table.schema === targetSchema && isSame(table.name, targetTable));
            const names = targetColumns.some((name) => name !== "") ? targetColumns : parent < 0 ? [] : primaryKey(tables[parent]!.table);
            const [own, referred] = [numbersOf(child, columns), parent < 0 ? undefined : numbersOf(tables[parent]!, names)];
            return own && referred ? [{ child: at, parent, own, referred }] : [];
        }),
    );
}

/** Sorts tables so that those that others refer to come first, unless they refer to each other. */
export function parentsFirst(count: number, references: readonly Reference[]): number[] {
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

/** What a table's keys require of the changes to its rows. */
export function rulesOf(tables: readonly OrderedTable[], references: readonly Reference[]): Rules[] {
    return tables.map((ordered, at): Rules => {
        const { table } = ordered;
        const nullable = (columns: readonly number[]): Pick<Values, "free"> => {
            const free = columns.find((column) => table.columns.find(({ name }) => name === ordered.columns[column])?.nullable);
            return free === undefined ? {} : { free };
        };
        const related = new Set(
            references.flatMap(({ child, parent, own, referred }) => [child === at ? own : [], parent === at ? referred : []].flat()),
        );
        /** If no other row refers to a value, it can be replaced by any unused one for a while. */
        const replaceable = (columns: readonly number[]): Pick<Values, "free"> => {
            const free = columns.find((column) => !related.has(column) && !ordered.key.includes(column));
            return free === undefined ? {} : { free };
        };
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
                // Only rows with the same key could share these values, so this index can't cause conflicts.
                const isFree = columns && (ordered.foldsKey || !ordered.key.every((column) => columns.includes(column)));
                return isFree ? { name: `unique ${at} ${index}`, columns, ...replaceable(columns), ...nullable(columns) } : [];
            }),
            references: references
                .filter(({ child }) => child === at)
                .map((reference) => ({ name: referenceName(reference), columns: reference.own, ...nullable(reference.own) })),
            referred: [...referred].map(([name, columns]) => ({ name, columns })),
        };
    });
}
