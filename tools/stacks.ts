// Prints what can follow the beginning of a script: `npm run stacks -- plpgsql "SELECT (a"`.
import { Token } from "antlr4ng";
import { callStackText } from "../grammars/common/callStackText.ts";
import { dialects, type DialectId } from "../grammars/dialects.ts";

/**
 * Starts with the stacks for the beginning of the grammar's root rule, moves them past one token
 * of the text after another, and prints those that remain.
 */
const [id = "", text = ""] = process.argv.slice(2);
if (!Object.hasOwn(dialects, id)) {
    console.error(`Usage: npm run stacks -- DIALECT TEXT, where DIALECT is one of ${Object.keys(dialects).join(", ")}.`);
    process.exit(2);
}
const { parse } = await dialects[id as DialectId]();
const { parser, tree, tokens } = parse(text);
const { foresight } = parser.predictor;
const { stacks: table } = foresight.grammar;
let stacks = table.of([{ state: parser.atn.ruleToStartState[tree.ruleIndex]!.stateNumber, below: table.nobody }]);
for (const { channel, tokenIndex, type, text: word } of tokens.getTokens()) {
    // Tokens on other channels don't move the stacks, and neither does the end of the text, as
    // more may follow. Once no stack is left, the rest is skipped, so only the first misfit is
    // reported.
    if (channel === Token.DEFAULT_CHANNEL && type !== Token.EOF && stacks.frames.length > 0) {
        tokens.seek(tokenIndex);
        stacks = foresight.after(stacks, foresight.grammar.signal(parser));
        if (stacks.frames.length === 0) {
            console.log(`Nothing can continue with '${word}'.`);
        }
    }
}
console.log(callStackText(stacks, parser));
