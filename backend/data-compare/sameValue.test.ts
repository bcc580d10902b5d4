/*
 * Checks sameValue against pairs of values as different engines write them, each pair labelled
 * with the one option that decides the result. The declared types become canonical first, and the
 * label alone yields the expected outcomes, so a new case is just another row.
 */
import { expect, test } from "vitest";
import { engineTypes } from "../cross-engine/engineTypes.ts";
import type { EngineId } from "../../language/engines.ts";
import type { CompareOptions } from "./compareTypes.ts";
import { sameValue } from "./sameValue.ts";

/**
 * The keys double as the list of option names: `every` is built from them, and `by in strict`
 * tells options from "always" and "never".
 */
const strict: CompareOptions = {
    numbersByValue: false,
    timesToCommonDigits: false,
    ignoresCase: false,
    ignoresBlanks: false,
    emptyIsNull: false,
};
/**
 * The type is spelled as in its engine, and null stands for SQL NULL, not for an empty text.
 */
type Side = [engine: EngineId, type: string, value: string | null];

/** The option that makes two values equal. "always" and "never" mean that no option matters. */
const cases: [one: Side, other: Side, by: keyof CompareOptions | "always" | "never"][] = [
    [["pgsql", "numeric(10,2)", "1.00"], ["pgsql", "numeric", "1"], "numbersByValue"],
    [["pgsql", "numeric", "0.1234567890123456789"], ["mysql", "decimal(30,19)", "0.1234567890123456788"], "never"],
    [["pgsql", "real", "0.1"], ["mysql", "double", "0.10000000149011612"], "numbersByValue"],
    [["pgsql", "boolean", "true"], ["mysql", "tinyint(1)", "1"], "always"],
    [["pgsql", "boolean", "false"], ["sqlite", "boolean", "1"], "never"],
    [
        ["pgsql", "timestamp(3) without time zone", "2026-03-29 02:30:00.999"],
        ["mysql", "datetime", "2026-03-29 02:30:01"],
        "timesToCommonDigits",
    ],
    [["pgsql", "timestamp(3) without time zone", "2026-03-29 02:30:00.999"], ["mysql", "datetime(3)", "2026-03-29 02:30:00.998"], "never"],
    [
        ["pgsql", "timestamp with time zone", "2026-03-29 00:30:00+00"],
        ["mssql", "datetimeoffset(0)", "2026-03-29 02:30:00 +02:00"],
        "always",
    ],
    [["sqlite", "date", "2026-03-29"], ["oracle", "DATE", "2026-03-29 00:00:00"], "always"],
    [["pgsql", "character(5)", "ab   "], ["mysql", "char(5)", "ab"], "always"],
    [["pgsql", "text", "ab "], ["mysql", "text", "ab"], "ignoresBlanks"],
    [["pgsql", "text", "Ab"], ["mysql", "text", "aB"], "ignoresCase"],
    [["oracle", "VARCHAR2(10 CHAR)", null], ["pgsql", "text", ""], "emptyIsNull"],
    [["pgsql", "integer", null], ["pgsql", "integer", "0"], "never"],
    [["pgsql", "jsonb", '{"a": [1, 20], "b": "1 "}'], ["mysql", "json", '{"b":"1 ","a":[1.0,2e1]}'], "always"],
    [["pgsql", "jsonb", '{"a": 9007199254740993}'], ["mysql", "json", '{"a":9007199254740992}'], "never"],
    [
        ["mssql", "uniqueidentifier", "0B5FFD5C-3A1E-4F0A-8A2B-1F3D2C4B5A69"],
        ["mysql", "char(36)", "0b5ffd5c-3a1e-4f0a-8a2b-1f3d2c4b5a69"],
        "always",
    ],
];

// A named option must be both sufficient and necessary. For "1.00" and "1", strict gives false and
// every gives true; then numbersByValue alone must give true, and all options but that one false.
test.each(cases)("%j and %j: %s", ([engine, type, value], [otherEngine, otherType, other], by) => {
    // sameValue fixes the types and options in the function it returns, so each set of options
    // needs a new one.
    const isSame = (options: CompareOptions): boolean =>
        sameValue(engineTypes[engine].toCanonical(type), engineTypes[otherEngine].toCanonical(otherType), options)(value, other);
    // Object.fromEntries loses the property names in its type, hence the cast.
    const every = Object.fromEntries(Object.keys(strict).map((name) => [name, true])) as unknown as CompareOptions;
    expect([isSame(strict), isSame(every)]).toEqual([by === "always", by !== "never"]);
    if (by in strict) {
        expect([isSame({ ...strict, [by]: true }), isSame({ ...every, [by]: false })]).toEqual([true, false]);
    }
});
