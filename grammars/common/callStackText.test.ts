/*
 * Runs the examples in docs/prediction.md through `Foresight` and compares the results with what
 * the page prints. The block marked "antlr" supplies the grammar; blocks without a language are
 * the examples. Their first line names a rule, the words read so far and perhaps a calling rule,
 * and the rest is the expected outcome, with call stacks written by `callStackText`.
 */
import { readFileSync } from "node:fs";
import { join } from "node:path";
import { Transition, type ATN, type RuleTransition, type Vocabulary } from "antlr4ng";
// The tool's entry module can't be loaded by itself. Its first file has to be imported before the second.
import "../../node_modules/antlr-ng/dist/src/Tool.js";
import { Grammar } from "../../node_modules/antlr-ng/dist/src/tool/Grammar.js";
import { expect, test } from "vitest";
import { callStackText } from "./callStackText.ts";
import { Foresight, type Choice } from "./foresight.ts";

const page = readFileSync(join(import.meta.dirname, "../../docs/prediction.md"), "utf8");
const blocks = Array.from(page.matchAll(/^```(\w*)\n([^]*?)^```$/gm), ([, language, text]) => ({ language, text: text!.trimEnd() }));

/** The example grammar of the page. */
function readGrammar(): { atn: ATN; ruleNames: string[]; vocabulary: Vocabulary } {
    const rules = blocks.find(({ language }) => language === "antlr")!.text;
    // The page shows only the parser rules, so the header and the token for names are added here.
    const grammar = new Grammar(`grammar Example;\n${rules}\nNAME: [a-z]+;`);
    grammar.tool.process(grammar, false);
    return { atn: grammar.getATN(), ruleNames: grammar.getRuleNames(), vocabulary: grammar.getVocabulary() };
}

test("the examples on the page about prediction match the code", () => {
    const names = readGrammar();
    const { atn, ruleNames, vocabulary } = names;
    // Indexed by token type. The names include their quotes, hence "'('" in the searches below.
    const literals = Array.from({ length: atn.maxTokenType + 1 }, (_, type) => vocabulary.getLiteralName(type));
    const foresight = new Foresight(atn, {
        statementRule: ruleNames.indexOf("statement"),
        operatorRules: [],
        openingBracket: literals.indexOf("'('"),
        closingBracket: literals.indexOf("')'"),
    });
    const { grammar } = foresight;
    const examples = blocks.filter(({ language }) => !language);
    // Without this, a pattern that no longer matched the page would let the test pass with nothing
    // compared.
    expect(examples.length).toBeGreaterThan(5);
    for (const { text } of examples) {
        const [heading = ""] = text.split("\n");
        const [reading = "", caller] = heading.split(" called by ");
        const [rule = "", ...words] = reading.split(" ");
        // Takes the first state of the calling rule that enters `rule`. Without a caller the index
        // is -1, which fits no rule, and `call` stays undefined.
        const call = atn.states.find(
            (state) =>
                state!.ruleIndex === ruleNames.indexOf(caller ?? "")
                && state!.transitions.some(
                    (transition) =>
                        transition.transitionType === Transition.RULE
                        && (transition as RuleTransition).ruleIndex === ruleNames.indexOf(rule),
                ),
        );
        const callers = call ? grammar.stacks.of(grammar.stacks.top(grammar.returns[call.stateNumber], grammar.stacks.caller)) : undefined;
        // The first decision in the rule is the one that its examples are about.
        const decision = atn.decisionToState.findIndex(({ ruleIndex }) => ruleNames[ruleIndex] === rule);
        let choice: Choice | number = foresight.start(decision, 0, callers ?? grammar.stacks.caller);
        for (const word of words) {
            const literal = literals.indexOf(`'${word}'`);
            // A word that is no literal counts as a NAME, the highest token type. The signal is
            // the type plus one: a literal of type 3 gives 4. Only the last word may settle the
            // choice, since a number can't be continued.
            choice = foresight.next(choice as Choice, (literal > 0 ? literal : atn.maxTokenType) + 1);
        }
        // A number is a settled alternative. Otherwise each remaining one is shown with its stack,
        // whose further lines are indented by two spaces.
        const shown =
            typeof choice === "number"
                ? `${choice}`
                : choice.alternatives
                      .map(
                          (alternative, index) =>
                              `${alternative} ${callStackText((choice as Choice).stacks[index]!, names).replaceAll("\n", "\n  ")}`,
                      )
                      .join("\n");
        expect(`${heading}\n\n${shown}`).toBe(text);
    }
});
