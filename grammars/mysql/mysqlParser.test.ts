/*
 * Pins down the shape of the generated MySQL parser: its numbers of rules, of conditions and of
 * keywords that can be names. Both tests build a parser over an empty text, because they read only
 * its tables and its network and parse nothing.
 */
import { ATNDeserializer, CharStream, CommonTokenStream, Transition } from "antlr4ng";
import { expect, test } from "vitest";
import { MySQLLexer } from "./generated/MySQLLexer.ts";
import { MySQLParser } from "./generated/MySQLParser.ts";

function parserFor(serverVersion: number): MySQLParser {
    // The version must be on the lexer before the parser is built, because the parser's
    // constructor reads it from there.
    const lexer = Object.assign(new MySQLLexer(CharStream.fromString("")), { serverVersion });
    return new MySQLParser(new CommonTokenStream(lexer));
}

test("the grammar keeps its size", () => {
    const { ruleNames, serializedATN, symbolicNames } = parserFor(80200);
    // A freshly deserialized network still has its conditions, while the parser's own `atn` is
    // already settled for one version.
    const { ruleToStartState, states } = new ATNDeserializer().deserialize(serializedATN);
    const rulesOfConditions = states.flatMap((state) =>
        (state?.transitions ?? [])
            .filter(({ transitionType }) => transitionType === Transition.PREDICATE || transitionType === Transition.PRECEDENCE)
            .map(() => state!.ruleIndex),
    );
    // The rule's start state leads to the state that chooses among its alternatives, so the
    // transitions there count the kinds of statements.
    const statement = ruleToStartState[MySQLParser.RULE_simpleStatement]!.transitions[0]!.target;
    expect([ruleNames.length, statement.transitions.length]).toEqual([755, 76]);
    expect([rulesOfConditions.length, new Set(rulesOfConditions).size]).toEqual([136, 88]);
    expect([0, 100, 200, 300, 400, 500, 600, 700, 754].map((number) => ruleNames[number])).toEqual([
        "queries",
        "dropFunction",
        "naturalJoinType",
        "groupReplicationUser",
        "showGrantsStatement",
        "thenExpression",
        "createTableOptionsSpaceSeparated",
        "componentRef",
        "roleOrLabelKeyword",
    ]);
    // Parser and lexer must agree on the numbers of token types, or the parser would take one
    // token for another.
    expect(symbolicNames).toEqual(MySQLLexer.symbolicNames);
});

test.for([
    [50700, 482],
    [80017, 480],
    [80031, 486],
    [80200, 488],
] as const)("in version %i, %i keywords can be names", ([version, count]) => {
    const { atn } = parserFor(version);
    // Counts the token types that can begin the rule in the network for this version.
    expect(atn.nextTokens(atn.ruleToStartState[MySQLParser.RULE_identifierKeyword]!).length).toBe(count);
});
