/*
 * Answers what may follow a `%` or a dot in procedural SQL, from fixed word lists and the
 * variables declared so far. The completer asks for attributes before it turns to the grammar, and
 * for members when a name in front of a dot has no known columns. The order of a returned list is
 * its ranking, because the caller scores each word by its index.
 */
import type { EngineId } from "../engines.ts";
import type { Word } from "../reader/index.ts";
import type { Column } from "./queryNames.ts";

const typeAttributes = ["TYPE", "ROWTYPE"];
const cursorAttributes = ["NOTFOUND", "FOUND", "ROWCOUNT", "ISOPEN", "BULK_ROWCOUNT", "BULK_EXCEPTIONS"];
const collectionMethods = ["COUNT", "FIRST", "LAST", "EXISTS", "EXTEND", "DELETE", "NEXT", "PRIOR", "TRIM", "LIMIT"];
/** The members of packages that nearly every script calls. */
const packageMembers: Record<string, string[]> = {
    DBMS_OUTPUT: ["PUT_LINE", "PUT", "NEW_LINE", "ENABLE", "DISABLE"],
    DBMS_LOB: ["GETLENGTH", "SUBSTR", "APPEND", "WRITEAPPEND", "CREATETEMPORARY", "FREETEMPORARY", "INSTR", "COPY"],
    DBMS_STATS: ["GATHER_TABLE_STATS", "GATHER_SCHEMA_STATS", "GATHER_INDEX_STATS", "GATHER_DATABASE_STATS", "AUTO_SAMPLE_SIZE"],
    DBMS_SQL: ["OPEN_CURSOR", "PARSE", "BIND_VARIABLE", "DEFINE_COLUMN", "EXECUTE", "FETCH_ROWS", "COLUMN_VALUE", "CLOSE_CURSOR", "NATIVE"],
    DBMS_UTILITY: ["FORMAT_ERROR_BACKTRACE", "FORMAT_ERROR_STACK", "FORMAT_CALL_STACK", "GET_TIME", "COMPILE_SCHEMA"],
    DBMS_XPLAN: ["DISPLAY", "DISPLAY_CURSOR", "DISPLAY_AWR"],
    DBMS_METADATA: ["GET_DDL", "GET_DEPENDENT_DDL", "SET_TRANSFORM_PARAM", "SESSION_TRANSFORM"],
};

/** Returns the attributes that PL/SQL and PL/pgSQL allow after a name and `%`. */
export function attributesBehind(engine: EngineId, before: readonly Word[], declared: readonly Column[]): string[] | undefined {
    // With fewer than two words, `sign` is undefined and the next check ends the search.
    const [owner, sign] = before.slice(-2);
    // The sign must touch the name: `emp%` asks for an attribute, whereas `emp %` may be a
    // division.
    if (!/^(?:oracle|pgsql)$/.test(engine) || sign?.key !== "%" || owner?.end !== sign.start) {
        return undefined;
    }
    if (engine === "pgsql") {
        // Elsewhere, the sign divides.
        const isDeclared = /^(?:CREATE|DECLARE)$/.test(
            before.findLast(({ key }) => /^(?:BEGIN|CREATE|DECLARE|SELECT)$/.test(key))?.key ?? "",
        );
        // The nearest of the four words decides: `DECLARE a t%` gets the types, but in `DECLARE a
        // int; BEGIN x := a%` the BEGIN is nearer. Undefined, unlike a list, lets the caller go on
        // with its other suggestions.
        return isDeclared ? typeAttributes : undefined;
    }
    // The last declaration wins, so that an inner block's variable hides an outer one of the same
    // name.
    const type = declared.findLast(({ name }) => name.toUpperCase() === owner.key)?.type ?? "";
    // Both lists are returned either way, and only their order depends on the owner.
    return owner.key === "SQL" || /cursor/i.test(type)
        ? [...cursorAttributes, ...typeAttributes]
        : [...typeAttributes, ...cursorAttributes];
}

/** Returns the members of a PL/SQL collection, or of one of Oracle's packages. */
export function membersOf(engine: EngineId, owner: string, declared: readonly Column[]): string[] {
    const name = owner.toUpperCase();
    // A row's members are its columns, so variables with `%ROWTYPE` are excluded here.
    const isVariable = declared.some((one) => one.name.toUpperCase() === name && one.type !== undefined && !/%rowtype$/i.test(one.type));
    // A package comes before a variable of the same name. An empty list tells the caller to try
    // its other suggestions.
    return engine === "oracle" ? (packageMembers[name] ?? (isVariable ? collectionMethods : [])) : [];
}
