import type { StatementError } from "../../sessions/backendSession.ts";
import type { Refusal } from "./rowWriter.ts";

/** Errors about values, keys and checks, and errors raised by triggers. No other error is caused by a row. */
const rowsFaults = new Set([
    1048, 1062, 1118, 1169, 1216, 1264, 1265, 1292, 1366, 1367, 1369, 1406, 1411, 1416, 1452, 1526, 1557, 1586, 1644, 1690, 1761, 1762,
    3037, 3070, 3071, 3072, 3073, 3140, 3141, 3156, 3157, 3548, 3616, 3617, 3643, 3731, 3732, 3751, 3752, 3819, 3903, 3904, 3905, 3906,
    3907, 4025, 4038, 4078, 6136, 6138,
]);
export const isRowsFault = ({ code }: StatementError): boolean => rowsFaults.has(Number(code));

/** What is known about the table. Errors about other columns and keys come from a trigger that writes to another table. */
interface Known {
    /** The columns that the import writes. */
    columns: ReadonlySet<string>;
    /** The columns of each unique key, by its name. */
    columnsOfKey: ReadonlyMap<string, string[]>;
}

const namesIn = (list: string): string[] => [...list.matchAll(/`([^`]*)`/g)].map(([, name]) => name!);

/** Refuses a row because another one has the same values in these columns of a unique key. */
export const keyTaken = (columns: readonly string[]): Refusal => ({
    why: `A row with this ${columns.join(", ")} already exists`,
    ...(columns.length === 1 && { column: columns[0]! }),
    takenKey: columns,
});

/** Translates the server's message about a row into plain words. */
export function refusalOf({ message, code }: StatementError, { columns, columnsOfKey }: Known): Refusal {
    const [, row] = / row (\d+)$/.exec(message) ?? [];
    const [, column] = /column (?:`[^`]*`\.`[^`]*`\.)?[`']([^`']+)[`']/i.exec(message) ?? [];
    const told = (why: string, of: string | undefined): Refusal => ({
        why,
        ...(of !== undefined && { column: of }),
        ...(row !== undefined && { row: Number(row) - 1, isGuess: true }),
    });
    const asTold = told(message.replace(/ at row \d+$/, ""), undefined);
    if (column !== undefined && !columns.has(column)) {
        return asTold;
    }
    switch (Number(code)) {
        case 1048:
            return told("Must not be NULL", column);
        case 1062:
        case 1586: {
            const itsColumns = columnsOfKey.get(/for key '(?:.*\.)?(.*)'$/.exec(message)?.[1] ?? "");
            // A key's expression has no name.
            return itsColumns?.every(Boolean) ? { ...asTold, ...keyTaken(itsColumns) } : asTold;
        }
        case 1264:
            return told("Out of the column's range", column);
        case 1406:
            return told("Too long for the column", column);
        case 1216:
        case 1452: {
            const [, key = "", path = "", table = "The other table", others = ""] =
                /FOREIGN KEY \(([^)]*)\) REFERENCES ((?:`[^`]*`\.)?`((?:[^`]|``)*)`) \(([^)]*)\)/.exec(message) ?? [];
            const [own, other] = [namesIn(key), namesIn(others)];
            const name = own.join(", ");
            const missing = { table: path, columns: own.map((column, at): [string, string] => [column, other[at]!]) };
            return name ? { ...told(`${table} has no row with this ${name}`, name), missing } : asTold;
        }
        case 3819:
        case 4025: {
            const [, check] = /[`'](?:[^`']*\.)?([^`']*)[`']/.exec(message) ?? [];
            return told(`Breaks the check ${check}`, column);
        }
        default:
            return { ...asTold, ...(column !== undefined && { column }) };
    }
}
