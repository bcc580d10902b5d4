import {
    NoViableAltException, ParserATNSimulator, Token, type ATN, type IntervalSet, type ParserRuleContext, type TokenStream,
} from "antlr4ng";
import type { CallStacks } from "./callStacks.ts";
import { Foresight, mostStacks, noneFits, type Choice } from "./foresight.ts";
import type { ScriptParser } from "./scriptParser.ts";

const foresights = new WeakMap<ATN, Foresight>();

/** A visible token, what it says to predictions, and the one behind it. */
interface Place {
    readonly index: number;
    readonly signal: number;
    next: Place | undefined;
}

/**
 * Tells the parser which alternative of a rule to take: the first one with which the text can go on.
 *
 * The runtime has a predictor of its own with the same answers. But it first looks at all that may ever follow a rule,
 * which takes it seconds for the first script in a grammar of this size, and where that does not settle a question, it
 * works the answer out anew each time. This one looks at the actual callers, only when they matter, and remembers.
 */
export class ScriptPredictor extends ParserATNSimulator {
    protected declare readonly parser: ScriptParser;
    private readonly statementRule: number;
    private foresight: Foresight;
    private places: Place[] = [];
    /** The last place from which no alternative went on, with those that had come so far. */
    private deadEnd: { index: number; choice: Choice } | undefined;

    public constructor(parser: ScriptParser, { atn, decisionToDFA, sharedContextCache }: ParserATNSimulator, statementRule: string) {
        super(parser, atn, decisionToDFA, sharedContextCache);
        this.statementRule = parser.getRuleIndex(statementRule);
        this.foresight = this.learnt();
    }

    private learnt(): Foresight {
        let foresight = foresights.get(this.atn);
        if (!foresight || foresight.size > mostStacks) {
            foresight = new Foresight(this.atn, this.statementRule);
            foresights.set(this.atn, foresight);
        }
        return foresight;
    }

    public override reset(): void {
        this.places = [];
        this.deadEnd = undefined;
    }

    public override adaptivePredict(input: TokenStream, decision: number, context: ParserRuleContext): number {
        if (this.foresight.size > mostStacks) {
            this.foresight = this.learnt();
        }
        const state = this.atn.decisionToState[decision]!;
        if (this.parser.skips(state)) {
            return state.transitions.length;
        }
        const precedence = this.foresight.grammar.isRecursive[decision] ? this.parser.getPrecedence() : 0;
        const place = this.placeAt(input);
        for (let count = 0; ; count = count * 2 || 1) {
            const start = this.foresight.start(decision, precedence, this.callersOf(context, count));
            const alternative = this.predict(start, place);
            if (alternative === noneFits) {
                // An error in the rule of the whole script would cost all the rest of it. The next batch shall have it.
                if (context.parent) {
                    throw new NoViableAltException(this.parser);
                }
                return 1;
            }
            if (alternative !== undefined) {
                return alternative;
            }
        }
    }

    /** Gives no answer where that takes more callers. */
    private predict(start: Choice, from: Place): number | undefined {
        // A prediction that fills the memory alone would do so again at the next token.
        const room = this.foresight.size + mostStacks / 2;
        let choice = start;
        for (let place = from; ; place = place.next ??= this.behind(place)) {
            const next = this.foresight.next(choice, place.signal);
            if (this.foresight.size > room) {
                throw new RangeError("A prediction looks into too many rules inside one another.");
            }
            if (next === noneFits) {
                if (this.deadEnd?.index !== place.index) {
                    this.deadEnd = { index: place.index, choice };
                }
                // When an error lies further ahead, the alternative that came so far will find it.
                return choice === start ? noneFits : choice.alternatives[0];
            }
            if (typeof next === "number") {
                return next;
            }
            if (next.needsCaller) {
                return undefined;
            }
            choice = next;
        }
    }

    private placeAt(input: TokenStream): Place {
        return (this.places[input.index] ??= { index: input.index, signal: this.foresight.grammar.signal(this.parser), next: undefined });
    }

    private behind(place: Place): Place {
        const input = this.parser.tokenStream;
        const { index } = input;
        input.seek(place.index);
        if (input.LA(1) !== Token.EOF) {
            input.consume();
        }
        const next = this.placeAt(input);
        input.seek(index);
        return next;
    }

    /** The nearest callers that have something left to do, up to a count and down to the next statement. */
    private callersOf(context: ParserRuleContext, count: number): CallStacks {
        const { grammar } = this.foresight;
        const { stacks } = grammar;
        const states: number[] = [];
        let lowest = stacks.caller;
        for (let rule = context; states.length < count; rule = rule.parent) {
            if (!rule.parent) {
                lowest = stacks.nobody;
                break;
            }
            const state = grammar.returns[rule.invokingState];
            if (state !== undefined && grammar.awaitsStatement(state)) {
                lowest = stacks.anyCallerOf(this.statementRule);
                break;
            }
            if (state !== undefined) {
                states.push(state);
            }
        }
        return states.reduceRight((below, state) => stacks.of(stacks.top(state, below)), lowest);
    }

    /** Whether the rule can take the next token from where the parser stands. */
    public takesNext(): boolean {
        const state = this.atn.states[this.parser.state]!;
        return this.foresight.grammar.step(state, this.placeAt(this.parser.tokenStream).signal).frames.length > 0;
    }

    /** Whether the rule can end where the parser stands. */
    public canEnd(): boolean {
        return this.foresight.grammar.canEnd(this.parser.state);
    }

    /** The tokens that would have been right in the place of the given one, if a prediction failed at it. */
    public expectedAt(tokenIndex: number): IntervalSet | undefined {
        return this.deadEnd?.index === tokenIndex ? this.foresight.expected(this.deadEnd.choice) : undefined;
    }
}
