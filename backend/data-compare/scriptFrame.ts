import type { EngineId } from "../../language/engines.ts";
import { quotedText } from "../../language/sqlTexts.ts";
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

/**
 * Moves sequences past the new rows, so that the next generated number is free. Others may add rows at the same time, so the sequence is
 * read last and never moves back.
 */
const countOn = ({ engine, path, columns }: ChangedTable): string[] =>
    columns.flatMap(({ name, sequence }) => {
        if (engine === "mysql" && sequence !== undefined) {
            // MariaDB only accepts a literal number here, and never moves a sequence back.
            const text = quotedText("mysql", `DO SETVAL(${sequence}, `);
            return [`SET @last = (SELECT MAX(${name}) FROM ${path})`, `EXECUTE IMMEDIATE CONCAT(${text}, @last, ')')`];
        }
        const last = `SELECT CASE WHEN seqincrement > 0 THEN (SELECT max(${name}) FROM ${path}) ELSE (SELECT min(${name}) FROM ${path}) END::bigint AS last`;
        return sequence === undefined
            ? []
            : `SELECT setval(seqrelid, last) FROM pg_sequence, LATERAL (${last}) AS numbers WHERE seqrelid = ${sequence}::regclass AND (last - nextval(seqrelid)) * sign(seqincrement) > 0`;
    });

/** `all` are the tables that change, and `filled` those that get new rows. */
export function scriptFrame(engine: EngineId, all: readonly ChangedTable[], filled: readonly ChangedTable[]): ScriptFrame {
    const { begin, commit } = explorerProviders[engine];
    const { before, after } = settings[engine] ?? {};
    const hasMoney = engine === "pgsql" && all.some(({ columns }) => columns.some(({ target }) => /^money\b/.test(target.type)));
    return {
        before: [
            ...(before === undefined ? [] : [before]),
            ...(begin === undefined ? [] : [begin]),
            // In other locales, $1,234.50 could be read as a number between 1 and 2.
            ...(hasMoney ? ["SET LOCAL lc_monetary = 'C'"] : []),
        ],
        after: [commit],
        last: [...(after === undefined ? [] : [after]), ...(engine === "pgsql" || engine === "mysql" ? filled.flatMap(countOn) : [])],
    };
}
