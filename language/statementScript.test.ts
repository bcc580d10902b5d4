/*
 * Compares the piecewise parse of StatementScript with a parse of the whole text in three
 * dialects, and measures how much is parsed again after an edit. Each new script is built from the
 * one before it, so readings carried over are tested as well as fresh ones. Very short part
 * lengths force cuts even in small texts.
 */
import { readdirSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import type { ScriptError } from "../grammars/common/parse.ts";
import { dialects } from "../grammars/dialects.ts";
import { readWith } from "./scripts.ts";
import { StatementScript } from "./statementScript.ts";
import { randomNumbers } from "./testSupport.ts";

/**
 * Runs the generator to its end without pausing. The errors are its return value, not a yielded
 * one, so a for-of loop would lose them.
 */
function errorsOf(script: StatementScript): ScriptError[] {
    const reading = script.errors();
    for (;;) {
        const { done, value } = reading.next();
        if (done) {
            return value;
        }
    }
}

/**
 * The order matters: the last six pieces, from "SELECT FROM WHERE" on, are those that may break a
 * script, and the test drops them by count. A new sound piece belongs before them.
 */
const everywhere = [
    "DELETE FROM t;\n",
    "UPDATE t SET a = 1\nWHERE b = 2;\n",
    "INSERT INTO t VALUES (1, 'a;\nb');\n",
    "-- that was it;\n",
    "/* once;\nDELETE FROM t;\n*/\n",
    "SELECT FROM WHERE;\n",
    "'",
    "/*",
    "\n\n",
    ";\n",
    "DROP TABLE t",
];
/** In these, what looks like the end of a statement is none. */
const routines = {
    plsql: [
        "CREATE PROCEDURE p IS\nx INT;\nBEGIN\nf(1);\nIF x = 1 THEN\nf(2);\nEND IF;\nEND;\n/\n",
        "BEGIN\nf(1);\ng(2);\nEND;\n/\n",
        "PROMPT done;\n",
    ],
    plpgsql: [
        "CREATE FUNCTION f() RETURNS int AS $$\nBEGIN\nf(1);\nRETURN 2;\nEND;\n$$ LANGUAGE plpgsql;\n",
        "COPY t FROM stdin (DELIMITER ';');\na;1;\nb;2\n\\.\n",
        "CREATE RULE r AS ON INSERT TO t DO (DELETE FROM a;\nDELETE FROM b);\n",
    ],
    mysql: ["CREATE PROCEDURE p()\nBEGIN\nSELECT 1;\nIF a THEN\nSET b = 1;\nEND IF;\nEND;\n"],
};

test.each(["plsql", "plpgsql", "mysql"] as const)("in %s the parts of a script have errors just where the whole has", async (id) => {
    const read = readWith(await dialects[id]());
    const pieces = [...routines[id], ...everywhere];
    const soundPieces = pieces.length - 6;
    const random = randomNumbers(11);
    let sound = 0;
    // Runs 1 and 3 draw on the sound pieces alone; the other three also use the last six.
    for (let run = 0; run < 5; run++) {
        const parts: string[] = [];
        let script: StatementScript | undefined;
        for (let change = 0; change < 25; change++) {
            // Inserts a piece at a random place, or replaces the one there when random(2) gives 1.
            // At the very end there is nothing to replace, so the piece is appended.
            parts.splice(random(parts.length + 1), random(2), pieces[random(run % 2 ? soundPieces : pieces.length)]!);
            const text = parts.join("");
            // With a part length of 20, cuts are tried wherever more than 40 characters lie ahead.
            script = new StatementScript(text, read, script, 20);
            const whole = read(text).errors;
            expect(errorsOf(script).length > 0, text).toBe(whole.length > 0);
            sound += whole.length > 0 ? 0 : 1;
        }
    }
    // Of the 125 texts compared, more than 40 must be free of errors, or the agreement would say
    // little about sound scripts.
    expect(sound).toBeGreaterThan(40);
    const everyday = join(import.meta.dirname, "../grammars", id, "scripts");
    for (const file of readdirSync(everyday)) {
        expect(errorsOf(new StatementScript(readFileSync(join(everyday, file), "utf8"), read, undefined, 200)), file).toEqual([]);
    }
});

test("a change costs the part that it is in, and errors stay where they are", async () => {
    const { parse } = await dialects.mysql();
    // Adds up the characters handed to the parser, the measure of what a change costs.
    let length = 0;
    const read = (text: string): ReturnType<ReturnType<typeof readWith>> => {
        length += text.length;
        return readWith({ parse, ruleNames: [] })(text);
    };
    const statements = Array.from({ length: 300 }, (_, number) => (number === 200 ? "SELECT '🐘' FROM;\n" : `SELECT ${number};\n`));
    const before = new StatementScript(statements.join(""), read, undefined, 100);
    const wrong = { message: "Unexpected ';'.", line: 201, column: 16 };
    expect(errorsOf(before)).toMatchObject([wrong]);
    statements[50] = "SELECT 50 +\n 1;\n";
    length = 0;
    expect(errorsOf(new StatementScript(statements.join(""), read, before, 100))).toMatchObject([{ ...wrong, line: 202 }]);
    // The whole script has about 3,500 characters, so a full parse would go far beyond this.
    expect(length).toBeLessThan(300);
});

test("a comment at the end of a script may grow", async () => {
    const read = readWith(await dialects.mysql());
    // The former text ends at offset 16, within the comment. Were that end kept as a cut, " ticket
    // 5" would be parsed as a statement of its own.
    const before = new StatementScript("SELECT 1;\n-- see", read);
    expect(errorsOf(before)).toEqual([]);
    expect(errorsOf(new StatementScript("SELECT 1;\n-- see ticket 5", read, before))).toEqual([]);
});
