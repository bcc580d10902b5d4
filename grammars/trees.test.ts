// Runs the cases of all dialects. A case file in `grammars/<dialect>/trees/` has SQL and the expected result:
//
//   # the title of the case                (settings come first: `# [rule=expression] ...`)
//   SELECT a
//   => (select_list_elem ...)              a tree, or a part of it; `...` matches any children
//   ! 1:7 mismatched input                 an error that has to be reported: line, column and beginning
//
// An error that isn't listed fails the case. A script in `grammars/<dialect>/scripts/` has to parse without errors. If its
// first line is one like `-- [version=50700] [version=80200]`, it has to do so with each of these settings.
import { existsSync, readFileSync, readdirSync } from "node:fs";
import { join } from "node:path";
import { describe, expect, test } from "vitest";
import { holdsShape, readShape, treeText } from "./common/treeText.ts";
import { dialects, type DialectId, type ParseOptions } from "./dialects.ts";

interface Case {
    title: string;
    options: ParseOptions;
    sql: string;
    trees: string[];
    errors: string[];
}

const readOptions = (settings: string): ParseOptions =>
    Object.fromEntries(
        settings
            .split(" ")
            .filter(Boolean)
            .map((setting) => setting.split("=")),
    );

function readCases(text: string): Case[] {
    const cases: Case[] = [];
    let expecting = true;
    for (const line of text.split("\n")) {
        const current = cases.at(-1);
        if (expecting && line.startsWith("# ")) {
            const [, settings = "", title = ""] = /^# (?:\[(.*?)\] )?(.*)$/.exec(line)!;
            cases.push({ title, options: readOptions(settings), sql: "", trees: [], errors: [] });
            expecting = false;
        } else if (current && line.startsWith("=> ")) {
            current.trees.push(line.slice(3));
            expecting = true;
        } else if (current && line.startsWith("! ")) {
            current.errors.push(line.slice(2).trim());
            expecting = true;
        } else if (current && !expecting) {
            current.sql += `${line}\n`;
        } else if (current && line.trim() !== "" && current.trees.length > 0) {
            current.trees.push(`${current.trees.pop()} ${line}`);
        }
    }
    return cases;
}

function settingsOf(script: string): ParseOptions[] {
    const [line] = /^-- \[.*/.exec(script) ?? ["[]"];
    return Array.from(line.matchAll(/\[(.*?)\]/g), ([, settings = ""]) => readOptions(settings));
}

const filesIn = (...path: string[]): [name: string, text: string][] => {
    const folder = join(import.meta.dirname, ...path);
    return existsSync(folder) ? readdirSync(folder).map((name) => [name, readFileSync(join(folder, name), "utf8")]) : [];
};

describe.for(Object.keys(dialects) as DialectId[])("%s", async (id) => {
    const { parse, ruleNames } = await dialects[id]();
    const parsed = (sql: string, options: ParseOptions = {}) => {
        const { tree, errors } = parse(sql, options);
        return { tree, errors: errors.map((error) => `${error.line}:${error.column} ${error.message}`) };
    };

    describe.for(filesIn(id, "trees"))("%s", ([, text]) => {
        test.for(readCases(text))("$title", ({ sql, options, trees, errors }) => {
            expect(trees.length + errors.length, "a case needs an expected result").toBeGreaterThan(0);
            const result = parsed(sql.trimEnd(), options);
            expect(result.errors.map((error, index) => (error.startsWith(errors[index] ?? "\0") ? errors[index] : error))).toEqual(errors);
            for (const tree of trees) {
                if (!holdsShape(result.tree, ruleNames, readShape(tree))) {
                    expect(treeText(result.tree, ruleNames)).toBe(tree);
                }
            }
        });
    });

    test.for(filesIn(id, "scripts"))("%s parses without errors", ([, text]) => {
        for (const options of settingsOf(text)) {
            expect(parsed(text, options).errors, JSON.stringify(options)).toEqual([]);
        }
    });
});
