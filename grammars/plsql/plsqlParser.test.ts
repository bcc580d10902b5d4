/*
 * Checks the generated PL/SQL parser by its tables and exports, without parsing a script. The
 * tests share the automaton of one parser over empty text and look up rules in it by name.
 */
import { CharStream, CommonTokenStream, Transition } from "antlr4ng";
import { expect, test } from "vitest";
import { PlSqlLexer } from "./generated/PlSqlLexer.ts";
import * as parserModule from "./generated/PlSqlParser.ts";

const { PlSqlParser } = parserModule;
const { atn } = new PlSqlParser(new CommonTokenStream(new PlSqlLexer(CharStream.fromString(""))));
/**
 * An unknown name has index -1 and so gives undefined, which the exclamation mark hides from the
 * type checker.
 */
const startOf = (rule: string) => atn.ruleToStartState[PlSqlParser.ruleNames.indexOf(rule)]!;
const beginningOf = (rule: string) => atn.nextTokens(startOf(rule));

test("the rules keep their numbers", () => {
    const { ruleNames } = PlSqlParser;
    expect(ruleNames).toHaveLength(1205);
    expect([0, 99, 199, 299, 399, 499, 599, 699, 799, 899, 999, 1099, 1199, 1204].map((number) => ruleNames[number])).toEqual([
        "sql_script",
        "file_path",
        "key_clause",
        "keystore_management_clauses",
        "drop_library",
        "create_materialized_view",
        "physical_properties",
        "move_datafile_clause",
        "index_org_overflow_clause",
        "upper_bound",
        "for_update_clause",
        "windowing_clause",
        "inquiry_directive",
        "non_reserved_keywords_pre12c",
    ]);
});

test("the parse tree has a class for each rule and each labelled alternative", () => {
    // The parser class is the one export that isn't a context. Of the 1208 contexts, 1205 belong
    // to the rules and 3 to labelled alternatives.
    expect(Object.keys(parserModule)).toHaveLength(1209);
    expect(Object.keys(parserModule).filter((name) => name.endsWith("Context"))).toHaveLength(1208);
});

test("a script has 141 kinds of statements", () => {
    expect(startOf("unit_statement").transitions[0]!.target.transitions).toHaveLength(141);
});

test.for([
    ["non_reserved_keywords_pre12c", 1755],
    ["non_reserved_keywords_in_12c", 386],
    ["non_reserved_keywords_in_18c", 2],
    ["regular_id", 2250],
    ["identifier", 2252],
] as const)("%s begins with %i tokens", ([rule, count]) => {
    expect(beginningOf(rule).length).toBe(count);
});

test("173 words are reserved", () => {
    const names = beginningOf("regular_id");
    // The index in this list is the token type. A word counts as reserved if it can't begin a
    // regular_id; the pattern leaves out operators and keywords in double quotes.
    const reserved = PlSqlLexer.literalNames.filter(
        (literal, type) => type <= PlSqlLexer.WM_CONCAT && /^'[\w$-]+'$/.test(literal ?? "") && !names.contains(type),
    );
    expect(reserved).toHaveLength(173);
});

test("28 predicates in 21 rules guard alternatives", () => {
    // Yields the rule's number once for each guarded transition, so the length counts predicates
    // and the set counts the rules that contain them.
    const guarded = atn.states.flatMap((state) =>
        (state?.transitions ?? [])
            .filter(({ transitionType }) => transitionType === Transition.PREDICATE || transitionType === Transition.PRECEDENCE)
            .map(() => state!.ruleIndex),
    );
    expect([guarded.length, new Set(guarded).size]).toEqual([28, 21]);
});
