import type { EngineId } from "../../language/engines.ts";
import { continueNumbers } from "../ddl/continueNumbers.ts";
import { rollingBackAtErrors, transactionWords } from "../ddl/scriptTransaction.ts";
import type { Difference } from "./differences.ts";
import type { ChangedTable } from "./scriptGenerator.ts";

/** The statements around the changes. */
export interface ScriptFrame {
    /** Runs before the transaction, and may fail. */
    first: string[];
    before: string[];
    after: string[];
    /** Runs after the commit, and may fail. */
    last: string[];
}

/** Times are written in UTC, and the strict mode keeps MySQL from truncating or changing values. */
const mysqlSettings =
    "SET @mode = @@sql_mode, @zone = @@time_zone, sql_mode = 'STRICT_ALL_TABLES,NO_AUTO_VALUE_ON_ZERO,ALLOW_INVALID_DATES', time_zone = '+00:00'";

const settings: Partial<Record<EngineId, { before: string; after?: string }>> = {
    mysql: { before: mysqlSettings, after: "SET sql_mode = @mode, time_zone = @zone" },
    mssql: { before: rollingBackAtErrors },
    // Without it, dangling references would go unnoticed. It can't be set within a transaction.
    sqlite: { before: "PRAGMA foreign_keys = ON", after: "PRAGMA foreign_keys = OFF" },
};

/**
 * Moves the sequences of a table past the numbers that its new rows bring along. This comes first, because triggers and other users take
 * numbers while the rows are being added.
 */
export function skipNumbers(engine: Exclude<EngineId, "sqlite">, { columns }: ChangedTable, added: Iterable<Difference>): string[] {
    const numbered = columns.flatMap(({ name, sequence }, at) =>
        sequence === undefined ? [] : { at, name, sequence, ends: [] as bigint[] },
    );
    for (const { wanted } of numbered.length > 0 ? added : []) {
        for (const column of numbered) {
            const [number] = /^-?\d+/.exec(String(wanted[column.at])) ?? [];
            if (number !== undefined) {
                const [lowest = BigInt(number), highest = lowest] = column.ends;
                column.ends = [BigInt(number) < lowest ? BigInt(number) : lowest, BigInt(number) > highest ? BigInt(number) : highest];
            }
        }
    }
    const from = engine === "oracle" ? " FROM dual" : "";
    return numbered.flatMap(({ name, sequence, ends: [lowest, highest] }) =>
        lowest === undefined
            ? []
            : continueNumbers(engine, sequence, `(SELECT ${lowest} AS ${name}${from} UNION ALL SELECT ${highest!}${from})`, name),
    );
}

/** `all` are the tables that change. */
export function scriptFrame(engine: EngineId, all: readonly ChangedTable[], first: string[]): ScriptFrame {
    const { begin, commit } = transactionWords[engine];
    const { before, after } = settings[engine] ?? {};
    const hasMoney = engine === "pgsql" && all.some(({ columns }) => columns.some(({ target }) => /^money\b/.test(target.type)));
    return {
        first,
        before: [
            ...(before === undefined ? [] : [before]),
            ...(begin === undefined ? [] : [begin]),
            // In other locales, $1,234.50 could be read as a number between 1 and 2.
            ...(hasMoney ? ["SET LOCAL lc_monetary = 'C'"] : []),
        ],
        after: [commit],
        last: after === undefined ? [] : [after],
    };
}
