import type { EngineId } from "./engines.ts";
import { reservedWords } from "./reservedWords.ts";

interface Quoting {
    open: string;
    close: string;
    /** Names that need no quotes. For others, the server would change upper and lower case. */
    plain: RegExp;
}

const quoting: Record<EngineId, Quoting> = {
    mssql: { open: "[", close: "]", plain: /^[\p{L}_][\p{L}\p{N}_@#$]*$/u },
    mysql: { open: "`", close: "`", plain: /^[\w$]*[a-z_$][\w$]*$/i },
    oracle: { open: '"', close: '"', plain: /^[A-Z][A-Z\d_$#]*$/ },
    pgsql: { open: '"', close: '"', plain: /^[a-z_][a-z\d_$]*$/ },
    sqlite: { open: '"', close: '"', plain: /^[a-z_][\w$]*$/i },
};

const words = (list: string): ReadonlySet<string> => new Set(list.split(/\s+/));

/** Reserved words of other engines that are valid names here. */
const freeWords: Partial<Record<EngineId, ReadonlySet<string>>> = {
    pgsql: words(`ACCESS BACKUP CHANGE COMMENT CONDITION DATABASE DATE FILE FUNCTION GROUPS INDEX KEY KEYS LEVEL LINES LOCK LOG MODE NUMBER OPEN
        OPTION PARTITION PERCENT PLAN PUBLIC RANGE RANK READ RELEASE RENAME RESOURCE ROWS RULE SCHEMA SESSION SHARE SIZE START STATISTICS SYSTEM TRIGGER
        TRANSACTION USE VIEW WRITE`),
    mysql: words(
        "ACCESS BACKUP COMMENT DATE FILE LEVEL LOG MODE NUMBER PERCENT PLAN PUBLIC RESOURCE SESSION SHARE SIZE START TRANSACTION USER VIEW",
    ),
    sqlite: words("ACCESS COMMENT DATE FILE LEVEL LOG MODE NUMBER PERCENT PUBLIC RANK RESOURCE SESSION SHARE SIZE START USER"),
    mssql: words("ACCESS COMMENT DATE LEVEL LOG MODE NUMBER OFFSET RANK RESOURCE SESSION SHARE SIZE START"),
};

/** Reserved words that are valid names on all other engines. MariaDB has a few more than MySQL. */
const ownWords: Partial<Record<EngineId, ReadonlySet<string>>> = {
    mysql: words(`DELETE_DOMAIN_ID DO_DOMAIN_IDS EXTRACT IGNORE_DOMAIN_IDS JSON_ARRAYAGG JSON_OBJECTAGG MASTER_DEMOTE_TO_REPLICA
        MASTER_DEMOTE_TO_SLAVE PAGE_CHECKSUM PARSE_VCOL_EXPR PORTION POSITION REF_SYSTEM_ID SQL_BUFFER_RESULT SQL_CACHE SQL_NO_CACHE
        STATS_AUTO_RECALC STATS_PERSISTENT STATS_SAMPLE_PAGES SUBSTRING TRIM`),
    sqlite: words("AUTOINCREMENT NOTHING RAISE"),
};

const isReserved = (engine: EngineId, name: string): boolean => {
    const word = name.toUpperCase();
    return (reservedWords.has(word) && !freeWords[engine]?.has(word)) || (ownWords[engine]?.has(word) ?? false);
};

/** Returns a name in quotes. The closing quote is doubled inside the name, so that no name can end its own quotes. */
export function quotedName(engine: EngineId, name: string): string {
    const { open, close } = quoting[engine];
    return open + name.replaceAll(close, close + close) + close;
}

/** Returns a name in readable form, with quotes only where they are needed. */
export const nameInSql = (engine: EngineId, name: string): string =>
    quoting[engine].plain.test(name) && !isReserved(engine, name) ? name : quotedName(engine, name);

/** Returns an object's full name. Engines without schemas have "" for them. */
export const pathInSql = (engine: EngineId, ...names: string[]): string =>
    names
        .filter((name) => name !== "")
        .map((name) => nameInSql(engine, name))
        .join(".");

/** In bytes. PostgreSQL silently cuts longer names. */
const longestKept = 63;

/** Whether the server would shorten this name. */
export const isCutName = (engine: EngineId, name: string): boolean =>
    engine === "pgsql" && new TextEncoder().encode(name).length > longestKept;

/** Shortens a text so that it is a valid name on every engine, with room for a number after it. */
export function shortName(text: string): string {
    const most = longestKept - 3;
    let name = text.slice(0, most);
    while (new TextEncoder().encode(name).length > most) {
        name = Array.from(name).slice(0, -1).join("");
    }
    return name;
}
