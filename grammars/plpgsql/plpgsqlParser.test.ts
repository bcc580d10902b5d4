/*
 * Checks the generated PL/pgSQL parser by its tables, without parsing a script. One parser over
 * empty text supplies the automaton and the rule names that the tests share, so a changed grammar
 * shows up here as a different number.
 */
import { CharStream, CommonTokenStream } from "antlr4ng";
import { expect, test } from "vitest";
import { PlPgSqlLexer } from "./generated/PlPgSqlLexer.ts";
import { PlPgSqlParser } from "./generated/PlPgSqlParser.ts";

const { atn, ruleNames } = new PlPgSqlParser(new CommonTokenStream(new PlPgSqlLexer(CharStream.fromString(""))));

test("the rules keep their numbers", () => {
    expect(ruleNames).toHaveLength(724);
    // The samples are spread over the list because a rule added in the middle shifts those after
    // it: one inserted at 100 would move "createasstmt" from 130 to 131.
    expect([0, 2, 84, 130, 254, 308, 442, 483, 559, 603, 688, 720, 723].map((number) => ruleNames[number])).toEqual([
        "root",
        "stmtmulti",
        "createstmt",
        "createasstmt",
        "dropstmt",
        "createfunctionstmt",
        "explainstmt",
        "selectstmt",
        "typename",
        "b_expr",
        "target_el",
        "plpgsql_body",
        "plpgsql_label_ref",
    ]);
});

test("a statement is one of 124 kinds", () => {
    // The start state has a single way on, to the decision, which has one transition for each
    // alternative.
    expect(atn.ruleToStartState[PlPgSqlParser.RULE_stmt]!.transitions[0]!.target.transitions).toHaveLength(124);
});

test.for([
    ["unreserved_keyword", 327],
    ["col_name_keyword", 63],
    ["type_func_name_keyword", 23],
    ["reserved_keyword", 78],
    ["bare_label_keyword", 452],
    ["colid", 394],
    ["type_function_name", 354],
    ["nonreservedword", 417],
    ["colLabel", 496],
    ["bareColLabel", 456],
    ["rolespec", 419],
] as const)("%s begins with %i tokens", ([name, count]) => {
    expect(atn.nextTokens(atn.ruleToStartState[ruleNames.indexOf(name)]!).length).toBe(count);
});
