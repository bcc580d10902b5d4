import type { EngineId } from "../engines.ts";
import type { Word } from "../reader/index.ts";

/** What everybody writes and no grammar tells: names that each server of an engine has, and the words of routines that nothing parses. */
interface UsualWords {
    /** Where a value may stand. */
    values?: string;
    tables?: string;
    procedures?: string;
    /** By the last words in front, the longest first. */
    behind?: Record<string, string>;
}

const usualWords: Record<EngineId, UsualWords> = {
    mssql: {
        values: `@@ROWCOUNT @@ERROR @@TRANCOUNT @@FETCH_STATUS @@IDENTITY @@SPID @@SERVERNAME @@VERSION @@PROCID @@DATEFIRST @@NESTLEVEL
            @@LANGUAGE @@LOCK_TIMEOUT @@OPTIONS @@SERVICENAME @@MAX_CONNECTIONS @@CURSOR_ROWS @@DBTS`,
        behind: { OUTPUT: "INSERTED DELETED", "FETCH NEXT": "FROM" },
    },
    oracle: {
        values: "SYSDATE SYSTIMESTAMP ROWNUM ROWID",
        tables: "DUAL",
        procedures: "DBMS_OUTPUT.PUT_LINE RAISE_APPLICATION_ERROR",
        behind: { "EXCEPTION WHEN": "OTHERS NO_DATA_FOUND TOO_MANY_ROWS DUP_VAL_ON_INDEX" },
    },
    pgsql: { values: "EXCLUDED", behind: { LANGUAGE: "PLPGSQL SQL" } },
    mysql: { behind: { "ENGINE =": "InnoDB MyISAM MEMORY" } },
    sqlite: {
        behind: {
            PRAGMA: "foreign_keys table_info journal_mode user_version integrity_check index_list synchronous",
            "INSERT OR": "REPLACE IGNORE",
            ATTACH: "DATABASE",
        },
    },
};

const listed = (list = ""): string[] => list.split(/\s+/).filter(Boolean);

export const usualValues = (engine: EngineId): string[] => listed(usualWords[engine].values);
export const usualProcedures = (engine: EngineId): string[] => listed(usualWords[engine].procedures);
export const usualTables = (engine: EngineId): string[] => listed(usualWords[engine].tables);

export function usualBehind(engine: EngineId, before: readonly Word[]): string[] {
    const [last = "", second = "", third = ""] = before
        .slice(-3)
        .map(({ key }) => key)
        .toReversed();
    if (last === "(" && /^(?:ALL|ANY|APPLY|EXISTS|FROM|IN|JOIN|LATERAL|SOME)$/.test(second)) {
        return ["SELECT"];
    }
    const { behind = {} } = usualWords[engine];
    return listed(third === "INSERT" && second === "INTO" ? "VALUES SELECT" : (behind[`${second} ${last}`] ?? behind[last]));
}

/** They begin the statements of a routine in PL/pgSQL. */
const routineWords = listed(
    "RETURN IF FOR RAISE SELECT PERFORM END BEGIN ELSE ELSIF EXCEPTION EXECUTE EXIT LOOP WHILE CONTINUE FOREACH DECLARE",
);
/** By what a statement of a routine begins with. */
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
};

const exceptions = listed("OTHERS UNIQUE_VIOLATION NO_DATA_FOUND FOREIGN_KEY_VIOLATION UNDEFINED_TABLE RAISE_EXCEPTION DIVISION_BY_ZERO");

/** What may follow the words of a statement in PL/pgSQL, which no grammar here knows. */
export function routineWordsBehind(statement: readonly Word[]): string[] {
    const [first, last] = [statement[0]?.key, statement.at(-1)?.key];
    if (first === undefined) {
        return routineWords;
    }
    const handles = first === "EXCEPTION" || first === "WHEN";
    if (handles) {
        return last === "EXCEPTION" ? ["WHEN"] : last === "WHEN" || last === "OR" ? exceptions : ["THEN", "OR"];
    }
    if (first === "FOR" && last === "IN") {
        return listed("SELECT EXECUTE REVERSE");
    }
    // A condition has to be whole.
    const { kind, key } = statement.at(-1)!;
    const isOpen = /^(?:ELSIF|FOR|FOREACH|IF|WHILE)$/.test(first) && (statement.length === 1 || (kind === "sign" && !/[)\]]/.test(key)));
    return isOpen ? [] : listed(goesOn[first]);
}
