import { TYPES } from "tedious";
import type { Lifeline } from "./lifeline.ts";
import type { MssqlConnection } from "./mssqlDriver.ts";

/** One more than the maximum length of a text without "max". */
const withoutLimit = 4001;

/**
 * Inserts rows into a table that has only text columns, since the driver's bulk load would convert numbers and times. The first column gets
 * the number of each row, from 0.
 */
export function loadMssqlTexts(
    connection: MssqlConnection,
    lifeline: Lifeline,
    table: string,
    [number, ...names]: readonly string[],
    rows: readonly (string | null)[][],
): Promise<void> {
    return lifeline.whileAlive(
        new Promise((resolve, reject) => {
            const load = connection.newBulkLoad(table, { keepNulls: true }, (error) => (error ? reject(error) : resolve()));
            load.addColumn(number!, TYPES.Int, { nullable: false });
            for (const name of names) {
                load.addColumn(name, TYPES.NVarChar, { nullable: true, length: withoutLimit });
            }
            connection.execBulkLoad(load, numbered(rows));
        }),
    );
}

function* numbered(rows: readonly (string | null)[][]): Generator<(string | number | null)[]> {
    for (const [at, row] of rows.entries()) {
        yield [at, ...row];
    }
}
