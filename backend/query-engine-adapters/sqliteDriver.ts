// Everything that relies on the internals of the SQLite driver.
import type { StatementSyncInstance } from "@photostructure/sqlite";

type Prepare = (text: string) => StatementSyncInstance;

/** Precedes a text that is read as bytes. */
const textMark = Buffer.from("A text, read as bytes: ");

/** Reads a column in full. The driver cuts texts at a zero character, so such texts are read as bytes, for `wholeText`. */
export const uncut = (name: string): string =>
    `CASE WHEN typeof(${name}) = 'text' AND instr(${name}, char(0)) THEN CAST('${textMark}' || ${name} AS BLOB) ELSE ${name} END`;

/** Returns the text that was read as these bytes. All other bytes stay as they are. */
export const wholeText = (bytes: Uint8Array): Uint8Array | string =>
    textMark.equals(bytes.subarray(0, textMark.length)) ? Buffer.from(bytes.subarray(textMark.length)).toString() : bytes;

type Values = Parameters<StatementSyncInstance["run"]>;

const isCut = (value: Values[number]): boolean => typeof value === "string" && value.includes("\0");

/**
 * Returns a function that adds the values of a row to an INSERT, runs it and returns the number of new rows. The driver also cuts the texts
 * that it is given, so those with a zero character are sent as bytes.
 */
export function rowInserter(insert: string, prepare: Prepare): (values: Values) => number {
    const statementFor = (values: Values): StatementSyncInstance =>
        prepare(`${insert} VALUES (${values.map((value) => (isCut(value) ? "CAST(? AS TEXT)" : "?")).join(", ")})`);
    let usual: StatementSyncInstance | undefined;
    return (values) => {
        const { changes } = values.some(isCut)
            ? statementFor(values).run(...values.map((value) => (isCut(value) ? Buffer.from(value as string) : value)))
            : (usual ??= statementFor(values)).run(...values);
        return Number(changes);
    };
}

/** The statement of each iterator. */
const statements = new WeakMap<object, StatementSyncInstance>();

/**
 * Runs a statement and returns its rows one by one. The driver's own iterator doesn't keep a reference to its statement: once that is
 * garbage-collected, the next row would be read from freed memory.
 */
export function iterateRows<Row>(
    statement: StatementSyncInstance,
    ...parameters: Parameters<StatementSyncInstance["iterate"]>
): IterableIterator<Row> {
    const rows = statement.iterate(...parameters);
    statements.set(rows, statement);
    return rows as IterableIterator<Row>;
}
