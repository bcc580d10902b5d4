import {
    IntervalSet, NoViableAltException, ParserATNSimulator, Token, type ATN, type Parser, type ParserRuleContext,
    type TokenStream,
} from "antlr4ng";
import { bottom, type CallStacks, type Frame } from "./callStacks.ts";
import { GrammarSteps } from "./grammarSteps.ts";

/** The alternatives of a decision that fit so far, each with what it has come to. */
class Choice {
    public readonly alternatives: readonly number[];
    public readonly stacks: readonly CallStacks[];
    /** What the next token leaves: again a choice, the number of one alternative, or `noneFits`. */
    public readonly next = new Map<number, Choice | number>();
    /** Whether it depends on the caller of the rule which alternatives fit. */
    public readonly needsCaller: boolean;

    public constructor(alternatives: readonly number[], stacks: readonly CallStacks[]) {
        this.alternatives = alternatives;
        this.stacks = stacks;
        this.needsCaller = stacks.some(({ frames }) => frames.some(({ state }) => state === bottom.callerWentOn));
    }
}

const noneFits = 0;

/** What people write comes nowhere near this, about 200 MB. Thousands of nested brackets do. */
const mostStacks = 400_000;

/** What predictions have found out so far. All parsers of a grammar share it. */
class Foresight {
    public readonly grammar: GrammarSteps;
    private readonly atn: ATN;
    private readonly starts = new Map<CallStacks, Map<number, Choice>>();
    private readonly choices = new Map<string, Choice>();
    private readonly covered = new Map<number, boolean>();

    public constructor(atn: ATN, statementRule: number) {
        this.atn = atn;
        this.grammar = new GrammarSteps(atn, statementRule);
    }

    public get size(): number {
        return this.grammar.stacks.size;
    }

    /** All alternatives of a decision in a rule with that precedence and those callers. */
    public start(decision: number, precedence: number, callers: CallStacks): Choice {
        let starts = this.starts.get(callers);
        if (!starts) {
            starts = new Map();
            this.starts.set(callers, starts);
        }
        const key = precedence * this.atn.decisionToState.length + decision;
        let start = starts.get(key);
        if (!start) {
            const { stacks } = this.grammar;
            const openings = this.grammar.openings(decision, precedence)
                .map((states) => stacks.of(states.flatMap((state) => stacks.top(state, callers))));
            start = new Choice(openings.map((_, index) => index + 1), openings);
            starts.set(key, start);
        }
        return start;
    }

    public next(choice: Choice, signal: number): Choice | number {
        let result = choice.next.get(signal);
        if (result === undefined) {
            const alternatives: number[] = [];
            const stacks: CallStacks[] = [];
            for (const [index, alternative] of choice.alternatives.entries()) {
                const frames = this.after(choice.stacks[index]!, signal).frames
                    .filter((frame) => !stacks.some((earlier) => this.covers(earlier, frame)));
                if (frames.length > 0) {
                    alternatives.push(alternative);
                    stacks.push(this.grammar.stacks.of(frames));
                }
            }
            result = alternatives.length > 1 ? this.choiceOf(alternatives, stacks) : alternatives[0] ?? noneFits;
            choice.next.set(signal, result);
        }
        return result;
    }

    private choiceOf(alternatives: readonly number[], stacks: readonly CallStacks[]): Choice {
        const name = `${alternatives.join()} ${stacks.map(({ id }) => id).join()}`;
        let result = this.choices.get(name);
        if (!result) {
            result = new Choice(alternatives, stacks);
            this.choices.set(name, result);
        }
        return result;
    }

    private after(stacks: CallStacks, signal: number): CallStacks {
        stacks.after ??= new Map();
        let result = stacks.after.get(signal);
        if (!result) {
            result = this.grammar.stacks.of(stacks.frames.flatMap((frame) => this.afterFrame(frame, signal)));
            stacks.after.set(signal, result);
        }
        return result;
    }

    private afterFrame(frame: Frame, signal: number): readonly Frame[] {
        const { grammar } = this;
        const { state, below } = frame;
        if (state === bottom.caller) {
            return grammar.stacks.callerWentOn.frames;
        }
        if (state === bottom.nobody) {
            return grammar.tokenOf(signal) === Token.EOF ? [frame] : [];
        }
        if (state <= bottom.anyCaller) {
            const places = grammar.placesBehind(bottom.anyCaller - state);
            return places.flatMap((place) => (place.state < 0 ? this.afterFrame(place, signal) : this.taken(place, signal)));
        }
        const frames = this.taken(frame, signal);
        return grammar.canEnd(state) ? [...frames, ...this.after(below, signal).frames] : frames;
    }

    /** What comes of a frame whose own rule takes the token. */
    private taken({ state, below }: Frame, signal: number): readonly Frame[] {
        return this.grammar.stacks.onto(this.grammar.step(this.atn.states[state]!, signal), below).frames;
    }

    /** Whether a frame adds nothing to the stacks of an earlier alternative. */
    private covers(stacks: CallStacks, other: Frame): boolean {
        return stacks.frames.some(({ state, below }) =>
            (state === other.state && this.goesOnLike(below, other.below))
            || (this.grammar.canEnd(state) && this.covers(below, other)));
    }

    /** Whether parsing can go on from some stacks in every way in which it can from others. */
    private goesOnLike(stacks: CallStacks, others: CallStacks): boolean {
        const key = stacks.id * 2 ** 26 + others.id;
        let result = this.covered.get(key);
        if (result === undefined) {
            const assumed = new Set<number>();
            result = this.follows(stacks, others, assumed);
            this.covered.set(key, result);
            if (result) {
                assumed.forEach((pair) => this.covered.set(pair, true));
            }
        }
        return result;
    }

    /** What comes back to a pair of stacks that is being compared already makes no difference. */
    private follows(stacks: CallStacks, others: CallStacks, assumed: Set<number>): boolean {
        const key = stacks.id * 2 ** 26 + others.id;
        const known = stacks === others || assumed.has(key) || this.covered.get(key);
        if (known !== undefined && known !== false) {
            return true;
        }
        if (this.covered.get(key) === false) {
            return false;
        }
        assumed.add(key);
        const own = this.waysFrom(stacks);
        return [...this.waysFrom(others)].every(([label, frames]) => {
            const counterpart = own.get(label);
            return counterpart !== undefined && this.follows(this.grammar.stacks.of(counterpart), this.grammar.stacks.of(frames), assumed);
        });
    }

    private waysFrom(stacks: CallStacks, found = new Map<string, Frame[]>()): Map<string, Frame[]> {
        for (const { state, below } of stacks.frames) {
            if (state < 0) {
                found.set(`bottom ${state}`, []);
                continue;
            }
            for (const { label, to } of this.grammar.waysFrom(this.atn.states[state]!)) {
                found.set(label, [...found.get(label) ?? [], ...this.grammar.stacks.top(to, below)]);
            }
            if (this.grammar.canEnd(state)) {
                this.waysFrom(below, found);
            }
        }
        return found;
    }

    /** The tokens with which any alternative would go on. */
    public expected({ stacks }: Choice): IntervalSet {
        const tokens = new IntervalSet();
        const waiting = [...stacks];
        for (let next = waiting.pop(); next; next = waiting.pop()) {
            for (const { state, below } of next.frames.filter(({ state }) => state >= 0)) {
                tokens.addSet(this.atn.nextTokens(this.atn.states[state]!));
                if (this.grammar.canEnd(state)) {
                    waiting.push(below);
                }
            }
        }
        tokens.removeOne(Token.EPSILON);
        return tokens;
    }
}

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
    private readonly statementRule: number;
    private foresight: Foresight;
    private places: Place[] = [];
    /** The last place from which no alternative went on, with those that had come so far. */
    private deadEnd: { index: number; choice: Choice } | undefined;

    public constructor(parser: Parser, { atn, decisionToDFA, sharedContextCache }: ParserATNSimulator, statementRule: string) {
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

    /** Whether the rule can take the next token from where the parser stands, or can end there. */
    public fits(): boolean {
        const { grammar } = this.foresight;
        const state = this.atn.states[this.parser.state]!;
        return grammar.canEnd(state.stateNumber) || grammar.step(state, this.placeAt(this.parser.tokenStream).signal).frames.length > 0;
    }

    /** The tokens that would have been right in the place of the given one, if a prediction failed at it. */
    public expectedAt(tokenIndex: number): IntervalSet | undefined {
        return this.deadEnd?.index === tokenIndex ? this.foresight.expected(this.deadEnd.choice) : undefined;
    }
}
