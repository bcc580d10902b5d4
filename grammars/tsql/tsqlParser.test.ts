/*
 * Pins down the shape of the generated T-SQL parser: its vocabulary, rule numbers, context classes
 * and alternatives. Nothing is parsed; the numbers come from the static tables, the module's
 * exports and the ATN, ANTLR's state graph of the grammar. A change to the grammar that shifts one
 * of them fails here.
 */
import { CharStream, CommonTokenStream } from "antlr4ng";
import { expect, test } from "vitest";
import { TSqlLexer } from "./generated/TSqlLexer.ts";
import * as parserModule from "./generated/TSqlParser.ts";

const { TSqlParser } = parserModule;
/**
 * The ATN doesn't depend on the input, so an empty text will do.
 */
const { atn } = new TSqlParser(new CommonTokenStream(new TSqlLexer(CharStream.fromString(""))));
const startOf = (rule: string) => atn.ruleToStartState[TSqlParser.ruleNames.indexOf(rule)]!;

test("the vocabulary has all tokens", () => {
    expect(atn.maxTokenType).toBe(1219);
    expect(TSqlParser.literalNames.filter(Boolean)).toHaveLength(1190);
});

test("the rules keep their numbers", () => {
    const { ruleNames } = TSqlParser;
    expect(ruleNames).toHaveLength(613);
    expect([0, 26, 100, 200, 300, 400, 459, 500, 573, 605, 612].map((number) => ruleNames[number])).toEqual([
        "tsql_file",
        "empty_statement",
        "drop_database_audit_specification",
        "create_search_property_list",
        "create_table_index_option",
        "go_statement",
        "expression",
        "open_json",
        "entity_name",
        "keyword",
        "column_qualifier",
    ]);
});

test("the parse tree has a class for each rule and each labelled alternative", () => {
    const names = Object.keys(parserModule);
    expect(names).toHaveLength(821);
    // The one export left over is the parser class itself.
    expect(names.filter((name) => name.endsWith("Context"))).toHaveLength(820);
    const { BUILT_IN_FUNCContext, Built_in_functionsContext, Function_callContext } = parserModule;
    expect(BUILT_IN_FUNCContext.prototype).toBeInstanceOf(Function_callContext);
    // The base class isn't counted, since its own prototype is no instance of it.
    const builtIn = Object.values(parserModule).filter((value) => value.prototype instanceof Built_in_functionsContext);
    expect(builtIn).toHaveLength(199);
});

test("nearly every word can be a name", () => {
    // Counts the token types that can begin the rule.
    expect(atn.nextTokens(startOf("keyword")).length).toBe(975);
    expect(atn.nextTokens(startOf("id_")).length).toBe(981);
});

test.for([
    ["ddl_clause", 165],
    ["built_in_functions", 202],
] as const)("%s has %d alternatives", ([rule, count]) => {
    // The start state leads to a block with one transition per alternative.
    expect(startOf(rule).transitions[0]!.target.transitions).toHaveLength(count);
});
