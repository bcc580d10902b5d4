import type { EngineId } from "./engines.ts";
import { reservedWords } from "./reservedWords.ts";

interface Quoting {
    open: string;
    close: string;
    /** What is understood as it stands, with no quotes. Elsewhere the server would change the letters' case. */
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

/** Reserved words of other engines that make good names here. */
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

/** Words that make good names everywhere else. MariaDB has some more than MySQL. */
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

/** A name in quotes. The closing quote is doubled inside the name, so that no name can end its own quotes. */
export function quotedName(engine: EngineId, name: string): string {
    const { open, close } = quoting[engine];
    return open + name.replaceAll(close, close + close) + close;
}

/** A name for people to read: in quotes only where it would mean something else without. */
export const nameInSql = (engine: EngineId, name: string): string =>
    quoting[engine].plain.test(name) && !isReserved(engine, name) ? name : quotedName(engine, name);

/** An object's whole name. Engines without schemas have "" for them. */
export const pathInSql = (engine: EngineId, ...names: string[]): string =>
    names
        .filter((name) => name !== "")
        .map((name) => nameInSql(engine, name))
        .join(".");

/** PostgreSQL cuts the rest of a longer name without a word (bytes). */
const longestKept = 63;

/** Whether the server would give something another name than this one. */
export const isCutName = (engine: EngineId, name: string): boolean =>
    engine === "pgsql" && new TextEncoder().encode(name).length > longestKept;

/** As much of a text as makes a name for every engine, with room for a number behind it. */
export function shortName(text: string): string {
    const most = longestKept - 3;
    let name = text.slice(0, most);
    while (new TextEncoder().encode(name).length > most) {
        name = Array.from(name).slice(0, -1).join("");
    }
    return name;
}
