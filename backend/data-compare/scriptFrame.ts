import type { EngineId } from "../../language/engines.ts";
import { continueNumbers } from "../ddl/continueNumbers.ts";
import { explorerProviders } from "../table-explorer/explorerProviders.ts";
import type { ChangedTable } from "./scriptGenerator.ts";

/** The statements around the changes. */
export interface ScriptFrame {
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
    // Otherwise the other statements would stay in effect when one fails.
    mssql: { before: "SET XACT_ABORT ON" },
    // Without it, dangling references would go unnoticed. It can't be set within a transaction.
    sqlite: { before: "PRAGMA foreign_keys = ON", after: "PRAGMA foreign_keys = OFF" },
};

/** `all` are the tables that change, and `filled` those that get new rows. */
export function scriptFrame(engine: EngineId, all: readonly ChangedTable[], filled: readonly ChangedTable[]): ScriptFrame {
    const { begin, commit } = explorerProviders[engine];
    const { before, after } = settings[engine] ?? {};
    const hasMoney = engine === "pgsql" && all.some(({ columns }) => columns.some(({ target }) => /^money\b/.test(target.type)));
    const numbers = (counted: "pgsql" | "mysql"): string[] =>
        filled.flatMap(({ path, columns }) =>
            columns.flatMap(({ name, sequence }) => (sequence === undefined ? [] : continueNumbers(counted, sequence, path, name))),
        );
    return {
        before: [
            ...(before === undefined ? [] : [before]),
            ...(begin === undefined ? [] : [begin]),
            // In other locales, $1,234.50 could be read as a number between 1 and 2.
            ...(hasMoney ? ["SET LOCAL lc_monetary = 'C'"] : []),
        ],
        after: [commit],
        last: [...(after === undefined ? [] : [after]), ...(engine === "pgsql" || engine === "mysql" ? numbers(engine) : [])],
    };
}
