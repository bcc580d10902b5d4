/*
 * Suggests the words that usually come next, from tables by engine and from the words before a
 * position. For SQL, special contexts are tested first and the first that fits decides; the table
 * by previous words is the last resort. Statements of PL/pgSQL routines take a separate path,
 * which goes by their first and last words. An empty list means that there is nothing to suggest,
 * and no state is kept between calls.
 */
import type { EngineId } from "../engines.ts";
import type { Word } from "../reader/index.ts";

/** Common words that no grammar has: names that exist on every server of an engine, and the words of routines that aren't parsed. */
interface UsualWords {
    /** Words in place of a value. */
    values?: string;
    tables?: string;
    procedures?: string;
    /** By the previous words, the longest match first. */
    behind?: Record<string, string>;
}

const partsOfDates = "DAY MONTH YEAR HOUR MINUTE SECOND WEEK QUARTER";
const charsets = "utf8mb4 utf8 latin1";

/**
 * A key in `behind` is one word, or two with a single space between them. Missing words count as
 * empty, so " SET" fits only a SET that begins the words, not the one in `UPDATE t SET`.
 */
const usualWords: Record<EngineId, UsualWords> = {
    mssql: {
        values: `@@ROWCOUNT @@ERROR @@TRANCOUNT @@FETCH_STATUS @@IDENTITY @@SPID @@SERVERNAME @@VERSION @@PROCID @@DATEFIRST @@NESTLEVEL
            @@LANGUAGE @@LOCK_TIMEOUT @@OPTIONS @@SERVICENAME @@MAX_CONNECTIONS @@CURSOR_ROWS @@DBTS`,
        behind: {
            OUTPUT: "INSERTED DELETED",
            FETCH: "NEXT FROM",
            "FETCH NEXT": "FROM",
            RETURN: "END",
            RETURNS: "TABLE",
            "PIVOT (": "SUM COUNT MAX MIN AVG",
            "DATEADD (": partsOfDates,
            "DATEDIFF (": partsOfDates,
            "DATENAME (": partsOfDates,
            "DATEPART (": partsOfDates,
        },
    },
    oracle: {
        values: "SYSDATE SYSTIMESTAMP ROWNUM ROWID LEVEL",
        tables: "DUAL",
        procedures: "DBMS_OUTPUT.PUT_LINE RAISE_APPLICATION_ERROR",
    },
    pgsql: {
        values: "EXCLUDED",
        behind: {
            DEFAULT: "NOW CURRENT_TIMESTAMP NEXTVAL NULL TRUE FALSE",
            LANGUAGE: "PLPGSQL SQL",
            RETURNS: "TRIGGER VOID TABLE SETOF",
        },
    },
    mysql: {
        behind: {
            "": "SELECT",
            "ENGINE =": "InnoDB MyISAM MEMORY",
            DEFAULT: "CURRENT_TIMESTAMP NULL",
            DETERMINISTIC: "BEGIN READS",
            "ON UPDATE": "CURRENT_TIMESTAMP CASCADE",
            " SET": "NAMES FOREIGN_KEY_CHECKS SQL_MODE SESSION GLOBAL",
            "CHARSET =": charsets,
            "CHARACTER SET": charsets,
            "SET NAMES": charsets,
        },
    },
    sqlite: {
        behind: {
            PRAGMA: "foreign_keys table_info journal_mode user_version integrity_check index_list synchronous",
            "INSERT OR": "REPLACE IGNORE",
            ATTACH: "DATABASE",
        },
    },
};

/**
 * The filter is needed because splitting an empty string gives one empty word. A missing entry
 * thus becomes an empty list.
 */
const listed = (list = ""): string[] => list.split(/\s+/).filter(Boolean);

export const usualValues = (engine: EngineId): string[] => listed(usualWords[engine].values);
export const usualProcedures = (engine: EngineId): string[] => listed(usualWords[engine].procedures);
export const usualTables = (engine: EngineId): string[] => listed(usualWords[engine].tables);

/** What a trigger's code knows about the change. */
export const triggerWords: Partial<Record<EngineId, readonly string[]>> = {
    mysql: ["NEW", "OLD"],
    pgsql: ["NEW", "OLD", "TG_OP", "TG_TABLE_NAME"],
};

const exceptionsOfOracle = listed("OTHERS NO_DATA_FOUND TOO_MANY_ROWS DUP_VAL_ON_INDEX");
const grants = /^(?:DENY|GRANT|REVOKE)$/;
const privileges = listed("SELECT INSERT UPDATE DELETE EXECUTE REFERENCES");

export function usualBehind(engine: EngineId, before: readonly Word[], isTrigger: boolean): readonly string[] {
    // Reversed, so that `last` is the word nearest to the position: `INSERT INTO t` has INSERT as
    // `third`.
    const [last = "", second = "", third = ""] = before
        .slice(-3)
        .map(({ key }) => key)
        .toReversed();
    // A query follows in `EXISTS (` and in `OPEN c FOR`.
    if ((last === "(" && /^(?:ALL|ANY|APPLY|EXISTS|FROM|IN|JOIN|LATERAL|SOME)$/.test(second)) || (last === "FOR" && third === "OPEN")) {
        return ["SELECT"];
    }
    if (engine === "oracle" && last === ":") {
        // Elsewhere, users choose the names behind a colon.
        return isTrigger ? ["NEW", "OLD"] : [];
    }
    if (engine === "oracle" && last === "WHEN" && /^(?:;|EXCEPTION)$/.test(second)) {
        // WHEN after a semicolon may also continue a CASE statement. The nearest of these three
        // words tells which one it is.
        const isHandler = before.findLast(({ key }) => /^(?:BEGIN|CASE|EXCEPTION)$/.test(key))?.key === "EXCEPTION";
        return isHandler ? exceptionsOfOracle : [];
    }
    // FROM, TO and a semicolon are searched too, because they end the part that matters here. If
    // one of them is nearest, the test below fails and the usual lookup goes on.
    const grant = before.findLastIndex(({ key }) => grants.test(key) || /^(?:FROM|TO|;)$/.test(key));
    if (grants.test(before[grant]?.key ?? "")) {
        const hasObject = before.some(({ key }, at) => at > grant && key === "ON");
        // Privileges fit directly after GRANT or after a comma, but no longer once ON has named
        // the object.
        if ((last === "," || grant === before.length - 1) && !hasObject) {
            return privileges;
        }
        // The other grammars know this already.
        if (engine === "mssql" && hasObject && !/^(?:ON|[(.,:])$/.test(last)) {
            // Starts one word before `grant` because of `REVOKE GRANT OPTION FOR`, where GRANT is
            // the nearest match and REVOKE stands right before it.
            return [before.some(({ key }, at) => at >= grant - 1 && key === "REVOKE") ? "FROM" : "TO"];
        }
    }
    // USING also occurs in joins, MERGE, DELETE and EXECUTE. Index methods fit only if INDEX is
    // the nearest of these words.
    if (last === "USING" && before.findLast(({ key }) => /^(?:DELETE|EXECUTE|INDEX|JOIN|MERGE)$/.test(key))?.key === "INDEX") {
        return ["btree", "gin", "gist", "hash", "brin"];
    }
    const { behind = {} } = usualWords[engine];
    // Two words win over one: `FETCH NEXT` gives FROM, while FETCH alone gives NEXT and FROM.
    return listed(third === "INSERT" && second === "INTO" ? "VALUES SELECT" : (behind[`${second} ${last}`] ?? behind[last]));
}

/** The first words of statements in a PL/pgSQL routine. */
const routineWords = listed(
    "RETURN IF FOR RAISE SELECT PERFORM END BEGIN ELSE ELSIF EXCEPTION EXECUTE EXIT LOOP WHILE WHEN CONTINUE FOREACH DECLARE GET",
);
/** By the first word of a routine's statement. */
const goesOn: Record<string, string> = {
    IF: "THEN",
    ELSIF: "THEN",
    WHEN: "THEN",
    FOR: "LOOP IN",
    FOREACH: "LOOP IN",
    WHILE: "LOOP",
    END: "IF LOOP CASE",
    RAISE: "EXCEPTION NOTICE WARNING",
    RETURN: "NEW NULL QUERY NEXT",
    EXIT: "WHEN",
    CONTINUE: "WHEN",
    GET: "DIAGNOSTICS STACKED",
    OPEN: "FOR",
    FETCH: "INTO",
};

const exceptions = listed("OTHERS UNIQUE_VIOLATION NO_DATA_FOUND FOREIGN_KEY_VIOLATION UNDEFINED_TABLE RAISE_EXCEPTION DIVISION_BY_ZERO");

/** Returns what may follow the words of a PL/pgSQL statement, which no grammar here supports. */
export function routineWordsBehind(statement: readonly Word[]): string[] {
    const [first, last] = [statement[0]?.key, statement.at(-1)?.key];
    if (first === undefined) {
        return routineWords;
    }
    // `WHEN` gets the names of exceptions, and so does `WHEN a OR`. After `WHEN a`, the handler
    // goes on with THEN or OR.
    const handles = first === "EXCEPTION" || first === "WHEN";
    if (handles) {
        return last === "EXCEPTION" ? ["WHEN"] : last === "WHEN" || last === "OR" ? exceptions : ["THEN", "OR"];
    }
    // This has to come before the next check, which would return nothing for `RETURN QUERY`.
    if ((first === "FOR" && last === "IN") || (first === "RETURN" && last === "QUERY")) {
        return listed("SELECT EXECUTE REVERSE");
    }
    if (statement.length > 1 && /^(?:END|RAISE|RETURN)$/.test(first)) {
        // These only precede a value from there on: `RETURN a + `.
        return [];
    }
    // The condition must be complete.
    const { kind, key } = statement.at(-1)!;
    // `IF a >` is still open because it ends with a sign, whereas `IF a > 0` and `IF f(x)` can be
    // followed by THEN.
    const isOpen = /^(?:ELSIF|FOR|FOREACH|IF|WHILE)$/.test(first) && (statement.length === 1 || (kind === "sign" && !/[)\]]/.test(key)));
    // Words that the statement already has are left out: `FOR r` gets LOOP and IN, but `FOR r IN
    // c` only LOOP. A first word without an entry gives an empty list.
    return isOpen ? [] : listed(goesOn[first]).filter((word) => statement.every((other) => other.key !== word));
}
