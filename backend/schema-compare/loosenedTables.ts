import { usesColumn } from "../table-designer/tableChanges.ts";
import type { Column, SchemaObject, Table } from "../metaInfo/schemaModel.ts";

/** Whether an expression of PostgreSQL mentions something. */
export type SpeaksOf = (expression: string) => boolean;

/** The server writes the schema before every name, but quotes fewer names than we do. */
const plain = (text: string): string => text.replaceAll('"', "");

const anyOf =
    (words: readonly string[]): SpeaksOf =>
    (expression) =>
        words.some((word) => plain(expression).includes(plain(word)));

export const callsOf = (routines: readonly SchemaObject[]): SpeaksOf => anyOf(routines.map(({ schema, name }) => `${schema}.${name}(`));

/** The values of an enum that its new version no longer has. */
export function goneValues(from: SchemaObject, to: SchemaObject): string[] {
    const [own, wanted] = [from, to].map((type) => (type.kind === "type" && type.body.form === "enum" ? type.body.values : []));
    return own!.filter((value) => !wanted!.includes(value));
}

/** Finds values that their types lose, alone or in an array. */
export function valuesOf(types: readonly { from: SchemaObject; to: SchemaObject }[]): SpeaksOf {
    const gone = types.map(({ from, to }) => ({ type: plain(`${from.schema}.${from.name}`), values: goneValues(from, to) }));
    return (expression) =>
        gone.some(({ type, values }) =>
            [...plain(expression).matchAll(/'((?:[^']|'')*)'::([^\s,)[\]]+)(\[\])?/g)].some(
                ([, text = "", of, isList]) =>
                    of === type
                    && values.some((value) =>
                        (isList ? text.slice(1, -1).split(",") : [text]).includes(plain(value).replaceAll("'", "''")),
                    ),
            ),
        );
}

/** The columns that are computed by such an expression. */
export const computedBy = ({ columns }: Table, speaks: SpeaksOf): string[] =>
    columns.filter(({ value }) => value.from === "expression" && speaks(value.expression)).map(({ name }) => name);

/**
 * Returns the table without the parts that mention something that is dropped or recreated, or the table itself if it has none. `isFree`
 * reports which columns give up their own sequence, whose name another one may need.
 */
export function loosenedTable(table: Table, speaks: SpeaksOf, isFree: (column: Column) => boolean): Table {
    const computed = computedBy(table, speaks);
    const columns = table.columns
        .filter(({ name }) => !computed.includes(name))
        .map((column): Column => {
            const isGiven = column.value.from === "default" && speaks(column.value.expression);
            return isGiven || isFree(column) ? { ...column, value: { from: "nothing" } } : column;
        });
    const indexes = table.indexes.filter(
        (index) =>
            !computed.some((column) => usesColumn.index("pgsql", index, column))
            && !speaks([...index.parts.map(({ column }) => column), index.options.where, index.options.definition].join(" ")),
    );
    const checks = table.checks.filter(
        (check) => !computed.some((column) => usesColumn.check("pgsql", check, column)) && !speaks(check.expression),
    );
    const isSame =
        indexes.length === table.indexes.length
        && checks.length === table.checks.length
        && columns.length === table.columns.length
        && columns.every((column, at) => column === table.columns[at]);
    return isSame ? table : { ...table, columns, indexes, checks };
}
