/*
 * Holds the verdict on package bodies against the full parser: sound must mean that the whole
 * parses without mistakes. The tests build packages from repeated routines, damage them, and count
 * the characters handed to the parser to show what is remembered between calls.
 */
import { expect, test } from "vitest";
import { parsePlSql } from "../../grammars/plsql/plsqlDialect.ts";
import { scriptMakers } from "../scripts.ts";
import { packageChecker } from "./packageParts.ts";

/**
 * The nested function stands further in than its routine, so it starts no part. The line inside
 * the string has the routine's own margin and does look like a start, unless a test turns its
 * PROCEDURE into "procedures".
 */
const routine = (name: string): string => `
  PROCEDURE ${name}(p_id NUMBER) IS
    FUNCTION twice(n NUMBER) RETURN NUMBER IS BEGIN RETURN 2 * n; END;
  BEGIN
    UPDATE t SET a = twice(a), b = '
  PROCEDURE in a string' WHERE id = p_id;
  END ${name};
`;
const header = "CREATE OR REPLACE PACKAGE BODY p AS\n  total NUMBER := 0;\n";
const whole = (names: string[]): string => `${header}${names.map(routine).join("")}BEGIN\n  total := 1;\nEND p;`;

test("a package is sound only if the parser finds no mistake in the whole", () => {
    const text = whole(["one", "two"]).replaceAll("PROCEDURE in", "procedures in");
    const words = text.split(/(?<=[\s;(),])/);
    expect(packageChecker(parsePlSql)(text)).toBe(true);
    let broken = 0;
    for (const index of words.keys()) {
        const changed = words.toSpliced(index, 1).join("");
        if (packageChecker(parsePlSql)(changed)) {
            expect(parsePlSql(changed).errors, changed).toEqual([]);
        } else {
            // An undefined verdict counts here too: without one PROCEDURE, fewer than two starts
            // remain.
            broken += 1;
        }
    }
    expect(broken).toBeGreaterThan(40);
    // What looks like the beginning of a routine is none: that takes the whole.
    expect(packageChecker(parsePlSql)(whole(["one", "two"]))).toBe(false);
});

test("a change in a package costs its routine", () => {
    let length = 0;
    const check = packageChecker((text) => {
        length += text.length;
        return parsePlSql(text);
    });
    const text = whole(Array.from({ length: 50 }, (_, index) => `step_${index}`)).replaceAll("PROCEDURE in", "procedures in");
    expect(check(text)).toBe(true);
    // The first check has filled the memory. Each of the next three parses one changed routine of
    // about 240 characters, some 720 in all, while all fifty would take over 10,000.
    length = 0;
    expect(check(text.replace("'\n", "'more\n"))).toBe(true);
    expect(check(text.replace("'\n", "'more\n").replace("UPDATE t", "UPDATE t t t"))).toBe(false);
    expect(check(text.replace("UPDATE t", "UPDATE t t t"))).toBe(false);
    expect(length).toBeLessThan(1500);
});

test("a package with a mistake is parsed whole only when nobody types", async () => {
    const text = whole(["one", "two"]).replaceAll("PROCEDURE in", "procedures in");
    // The second t can be read as an alias, so the third is the mistake.
    const reading = (await scriptMakers.oracle())(text.replace("UPDATE t", "UPDATE t t t")).check();
    expect(reading.next().value).toBe("until nobody types");
    expect(reading.next().value).toBe("briefly");
    expect(reading.next().value).toMatchObject({ errors: [{ message: expect.stringContaining("'t'") }] });
});
