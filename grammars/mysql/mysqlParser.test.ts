import { ATNDeserializer, CharStream, CommonTokenStream, Transition } from "antlr4ng";
import { expect, test } from "vitest";
import { MySQLLexer } from "./generated/MySQLLexer.ts";
import { MySQLParser } from "./generated/MySQLParser.ts";

function parserFor(serverVersion: number): MySQLParser {
    const lexer = Object.assign(new MySQLLexer(CharStream.fromString("")), { serverVersion });
    return new MySQLParser(new CommonTokenStream(lexer));
}

test("the grammar keeps its size", () => {
    const { ruleNames, serializedATN, symbolicNames } = parserFor(80200);
    const { ruleToStartState, states } = new ATNDeserializer().deserialize(serializedATN);
    const conditions = states.flatMap((state) => state?.transitions ?? [])
        .filter(({ transitionType }) => transitionType === Transition.PREDICATE || transitionType === Transition.PRECEDENCE);
    const statement = ruleToStartState[MySQLParser.RULE_simpleStatement]!.transitions[0]!.target;
    expect([ruleNames.length, conditions.length, statement.transitions.length]).toEqual([755, 136, 76]);
    expect(symbolicNames).toEqual(MySQLLexer.symbolicNames);
});

test.for([[50700, 482], [80017, 480], [80031, 486], [80200, 488]] as const)("version %i has %i keywords that may be names", ([version, count]) => {
    const { atn } = parserFor(version);
    expect(atn.nextTokens(atn.ruleToStartState[MySQLParser.RULE_identifierKeyword]!).length).toBe(count);
});
