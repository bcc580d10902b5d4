import type { EngineId } from "../../language/engines.ts";
import { quotedText } from "../../language/sqlTexts.ts";
import { explorerProviders } from "../table-explorer/explorerProviders.ts";
import type { ChangedTable } from "./scriptGenerator.ts";

/** What stands around the changes. */
export interface ScriptFrame {
    before: string[];
    after: string[];
    /** Runs when all is committed, and may fail. */
    last: string[];
}

/** Times stand in the script as clocks show them at Greenwich, and nothing may be cut to size or become another value. */
const mysqlSettings =
    "SET @mode = @@sql_mode, @zone = @@time_zone, sql_mode = 'STRICT_ALL_TABLES,NO_AUTO_VALUE_ON_ZERO,ALLOW_INVALID_DATES', time_zone = '+00:00'";

const settings: Partial<Record<EngineId, { before: string; after?: string }>> = {
    mysql: { before: mysqlSettings, after: "SET sql_mode = @mode, time_zone = @zone" },
    // Otherwise a failed statement leaves the others in force.
    mssql: { before: "SET XACT_ABORT ON" },
    // Rows that point nowhere would never be found again. It can't be asked for within a transaction.
    sqlite: { before: "PRAGMA foreign_keys = ON", after: "PRAGMA foreign_keys = OFF" },
};

const quoted = (text: string): string => quotedText("pgsql", text);

/**
 * Otherwise the next row that gets its number from the database would meet one of the new ones. Others may add rows while the last
 * number is looked for, so the sequence is asked last and never goes back.
 */
const countOn = ({ path, columns }: ChangedTable): string[] =>
    columns.flatMap(({ numbers, name, target, sequence = `pg_get_serial_sequence(${quoted(path)}, ${quoted(target.name)})` }) => {
        const [last, beyond] = numbers === "fall" ? ["min", "<"] : ["max", ">"];
        const rows = `(SELECT ${last}(${name})::bigint AS last FROM ${path}) AS numbers`;
        return numbers ? `SELECT setval(${sequence}, last) FROM ${rows} WHERE last ${beyond} nextval(${sequence})` : [];
    });

/** `all` are the tables that change, `filled` those that get new rows. */
export function scriptFrame(engine: EngineId, all: readonly ChangedTable[], filled: readonly ChangedTable[]): ScriptFrame {
    const { begin, commit } = explorerProviders[engine];
    const { before, after } = settings[engine] ?? {};
    const hasMoney = engine === "pgsql" && all.some(({ columns }) => columns.some(({ target }) => /^money\b/.test(target.type)));
    return {
        before: [
            ...(before === undefined ? [] : [before]),
            ...(begin === undefined ? [] : [begin]),
            // Elsewhere $1,234.50 may be 1 and a fraction.
            ...(hasMoney ? ["SET LOCAL lc_monetary = 'C'"] : []),
        ],
        after: [commit],
        last: [...(after === undefined ? [] : [after]), ...(engine === "pgsql" ? filled.flatMap(countOn) : [])],
    };
}
