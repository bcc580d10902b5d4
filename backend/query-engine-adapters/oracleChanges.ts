import { oracleError } from "./oracleMessages.ts";
import { withParameters } from "./oracleParameters.ts";
import type { OracleFailure, OraclePort, OracleValue } from "./oraclePort.ts";

const typeOf = (value: OracleValue): string => (typeof value === "bigint" ? "number" : typeof value);

/** A trigger for each row may only read its own table if the statement inserts a single row. */
const readsOwnTable = "ORA-04091";

/** Inserts each row, and returns the errors of those that fail. */
export async function insertOracleRows(
    port: OraclePort,
    text: string,
    rows: readonly OracleValue[][],
): ReturnType<OraclePort["executeMany"]> {
    const failures = await port.executeMany(text, rows);
    const isAlone = ({ failure }: { failure: OracleFailure }): boolean => rows.length > 1 && failure.code === readsOwnTable;
    const refused = failures.filter((failed) => !isAlone(failed));
    for (const { row } of failures.filter(isAlone)) {
        const again = await port.executeMany(text, [rows[row]!]);
        refused.push(...again.map(({ failure }) => ({ row, failure })));
    }
    return refused;
}

/** Returns the number of rows that each change has affected. An error has the number of the change that failed. */
async function runTogether(port: OraclePort, text: string, rows: readonly OracleValue[][]): Promise<number[]> {
    if (rows.length > 1) {
        await port.execute("savepoint before_rows");
        try {
            return await port.changeRows(text, rows);
        } catch (error) {
            if ((error as OracleFailure).code !== readsOwnTable) {
                throw error;
            }
            await port.execute("rollback to before_rows");
        }
    }
    const counts: number[] = [];
    for (const [row, values] of rows.entries()) {
        try {
            counts.push(...(await port.changeRows(text, [values])));
        } catch (error) {
            throw Object.assign(error as OracleFailure, { row });
        }
    }
    return counts;
}

/** Runs changes until one fails. Consecutive ones that differ only in their values are sent together. */
export async function runOracleChanges(port: OraclePort, statements: readonly string[]): Promise<{ counts: number[]; failure?: Error }> {
    const groups: { key: string; text: string; rows: OracleValue[][] }[] = [];
    for (const statement of statements) {
        const { text, values } = withParameters(statement);
        const key = [text, ...values.map(typeOf)].join("\n");
        const last = groups.at(-1);
        if (last?.key === key) {
            last.rows.push(values);
        } else {
            groups.push({ key, text, rows: [values] });
        }
    }
    const counts: number[] = [];
    for (const { text, rows } of groups) {
        try {
            counts.push(...(await runTogether(port, text, rows)));
        } catch (error) {
            const { row = 0 } = error as { row?: number };
            const { text: message, detail } = oracleError(error as OracleFailure, "");
            counts.push(...rows.slice(0, row).map(() => 1));
            return { counts, failure: Object.assign(error as Error, { message, detail }) };
        }
    }
    return { counts };
}
