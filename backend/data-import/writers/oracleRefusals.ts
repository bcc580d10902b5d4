import type { OracleFailure } from "../../query-engine-adapters/oraclePort.ts";
import type { Refusal } from "./rowWriter.ts";

const numberOf = ({ code = "" }: OracleFailure): number => Number(/^ORA-(\d+)/.exec(code)?.[1]);

const rowsFaults = new Set([1, 1400, 1401, 1426, 1438, 1722, 2290, 2291, 6502, 12899, 14400, 31011, 31061, 40441]);

/** Errors about values, keys and checks, and errors raised by triggers. No other error is caused by a row. */
export function isRowsFault(failure: OracleFailure): boolean {
    const number = numberOf(failure);
    return rowsFaults.has(number) || (number >= 1830 && number < 1900) || (number >= 20_000 && number < 21_000);
}

/**
 * Translates the server's message about a row into plain words. `keys` has the columns of the table's constraints, by name: many names are
 * chosen by the server, such as SYS_C007412.
 */
export function refusalOf(failure: OracleFailure, keys: ReadonlyMap<string, string>): Refusal {
    const text = failure.message.replace(/^ORA-\d+: /, "").split("\n")[0]!;
    const [, constraint = ""] = /\((?:[^().]*\.)?([^().]+)\)/.exec(text) ?? [];
    const key = keys.get(constraint);
    // The column's name comes after those of the schema and the table.
    const column = [...text.matchAll(/"([^"]+)"/g)].at(-1)?.[1];
    const told = (why: string): Refusal => ({ why, ...(column && { column }) });
    switch (numberOf(failure)) {
        case 1:
            return key ? { column: key, why: `A row with this ${key} already exists` } : { why: `Breaks the unique key ${constraint}` };
        case 1400:
            return told("Must not be NULL");
        case 1438:
            return told("Out of the column's range");
        case 2290:
            return { why: `Breaks the check ${constraint}` };
        case 2291:
            return { ...(key && { column: key }), why: `Breaks the foreign key ${constraint}: the row that it refers to doesn't exist` };
        case 12899:
            return told("Too long for the column");
        default:
            return { why: text.charAt(0).toUpperCase() + text.slice(1) };
    }
}
