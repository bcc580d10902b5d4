import {
    NoViableAltException,
    ParserATNSimulator,
    Token,
    type ATN,
    type IntervalSet,
    type ParserRuleContext,
    type TokenStream,
} from "antlr4ng";
import type { CallStacks } from "./callStacks.ts";
import { Foresight, mostStacks, noneFits, type Choice } from "./foresight.ts";
import type { ScriptParser } from "./scriptParser.ts";

/** The generated states and transitions of a grammar, and what the runtime has cached about them. */
export type Network = Pick<ParserATNSimulator, "atn" | "decisionToDFA">;

const foresights = new WeakMap<ATN, Foresight>();

/** How many callers are included in each attempt. Where eight aren't enough, the text is deeply nested, and all are included at once. */
const callerCounts = [0, 1, 2, 4, 8, Infinity];

/** Rows of at least this many identical brackets are read once, not again for each bracket. */
const longRow = 8;

const noChoices: Choice[] = [];

/** A row of identical brackets. */
interface Row {
    readonly count: number;
    readonly last: number;
}

/** Remembers, for the choices before a row of closing brackets, how many more brackets leave only one alternative. */
function rememberClosings(passed: readonly Choice[], signal: number, alternative: number, ahead = 0): number {
    passed.forEach((choice, index) => choice.closed.set(signal, { count: passed.length - index + ahead, alternative }));
    return alternative;
}

/**
 * Tells the parser which alternative of a rule to take: the first one with which the text can continue.
 *
 * The runtime's own predictor gives the same answers. But it first looks at everything that may ever follow a rule, which takes seconds for
 * the first script in a grammar of this size, and where that doesn't settle the question, it computes the answer again each time. This one
 * looks at the actual callers, only when they matter, and caches the result.
 */
export class ScriptPredictor extends ParserATNSimulator {
    declare protected readonly parser: ScriptParser;
    public foresight: Foresight;
    /** The signal of each token, by its index; -1 where it hasn't been read yet. */
    private signals: Int32Array;
    /** The last place where no alternative could continue, with the alternatives that got that far. */
    private deadEnd: { index: number; choice: Choice } | undefined;
    /** The long rows of brackets found so far, by the index of each bracket in them. */
    private rows = new Map<number, Row>();
    /** Whether the last prediction ran into a mistake. */
    private hasMistake = false;

    public constructor(parser: ScriptParser, { atn, decisionToDFA }: Network) {
        super(parser, atn, decisionToDFA);
        this.foresight = this.learnt();
        this.signals = new Int32Array(parser.tokens.size).fill(-1);
    }

    private learnt(): Foresight {
        let foresight = foresights.get(this.atn);
        if (!foresight || foresight.size > mostStacks) {
            const { parser } = this;
            const { operators, statement } = parser.grammar;
            const literals = Array.from({ length: this.atn.maxTokenType + 1 }, (_, type) => parser.vocabulary.getLiteralName(type));
            foresight = new Foresight(this.atn, {
                statementRule: parser.getRuleIndex(statement),
                operatorRules: parser.ruleNames.flatMap((name, rule) => (operators?.test(name) ? rule : [])),
                openingBracket: literals.indexOf("'('"),
                closingBracket: literals.indexOf("')'"),
            });
            foresights.set(this.atn, foresight);
        }
        return foresight;
    }

    public override reset(): void {
        this.signals.fill(-1);
        this.rows.clear();
        this.deadEnd = undefined;
    }

    /**
     * The alternative of a decision, if the next token alone determines it and the rule can take that token or end before it; otherwise 0.
     * Alternatives that a dialect skips or chooses itself are included.
     */
    public known(decision: number): number {
        return this.foresight.answers.get(this.keyOf(decision), this.signal());
    }

    /** The key of a decision, with the precedence of the current rule. */
    private keyOf(decision: number): number {
        const { foresight } = this;
        return foresight.grammar.isRecursive[decision] ? foresight.keyOf(decision, this.parser.getPrecedence()) : decision;
    }

    /** Whether the rule is certain to continue or end with the next token. */
    public goesOn(): boolean {
        return this.foresight.calm.get(this.parser.state, this.signal()) > 0;
    }

    public rememberGoingOn(): void {
        this.foresight.calm.set(this.parser.state, this.signal(), 1);
    }

    public override adaptivePredict(_input: TokenStream, decision: number, context: ParserRuleContext): number {
        if (this.foresight.size > mostStacks) {
            this.foresight = this.learnt();
            this.signals.fill(-1);
            this.parser.openRules.forEach((rule) => {
                rule.callers = undefined;
            });
        }
        const state = this.atn.decisionToState[decision]!;
        if (this.parser.skips(state)) {
            return state.transitions.length;
        }
        const chosen = this.parser.chooses(state);
        if (chosen !== undefined) {
            return chosen;
        }
        const precedence = this.foresight.grammar.isRecursive[decision] ? this.parser.getPrecedence() : 0;
        const { index } = this.parser.tokens;
        const { foresight, deadEnd } = this;
        const key = foresight.keyOf(decision, precedence);
        const signal = this.signal();
        // Fewer callers than last time would hardly be enough. After a mistake they may be, so the search starts again with none and looks
        // at every bracket.
        let turn = foresight.turns.get(key, signal);
        let isCareful = false;
        for (;;) {
            const start = foresight.start(decision, precedence, this.callersOf(callerCounts[turn]!));
            const alternative = this.predict(start, index, isCareful);
            if (this.hasMistake && !isCareful) {
                this.deadEnd = deadEnd;
                isCareful = true;
                turn = 0;
                continue;
            }
            if (alternative === noneFits) {
                // An error in the script's own rule would skip all the rest of the script. The next batch reports it instead.
                if (context.parent) {
                    throw new NoViableAltException(this.parser);
                }
                return 1;
            }
            if (alternative !== undefined) {
                if (turn > 0) {
                    foresight.turns.set(key, signal, Math.min(turn, callerCounts.length - 2));
                } else if (start.next.get(signal) === alternative && this.goesOn()) {
                    foresight.answers.set(key, signal, alternative);
                }
                return alternative;
            }
            turn += 1;
        }
    }

    /** Returns undefined if the answer depends on more callers. */
    private predict(start: Choice, from: number, isCareful: boolean): number | undefined {
        // A prediction that fills the memory by itself would do so again at the next token.
        const room = this.foresight.size + mostStacks / 2;
        const { tokens } = this.parser;
        const { openingBracket, closingBracket } = this.foresight.grammar.landmarks;
        let choice = start;
        /** The brackets that are still open, with the choice after each. Only needed after a mistake. */
        const opened: { index: number; choice: Choice }[] | undefined = isCareful ? [] : undefined;
        /** Where the brackets around the last mistake end. */
        let closing: number | undefined;
        this.hasMistake = false;
        let row: Row | undefined;
        /** The choices before the brackets of the row. */
        let passed: Choice[] = noChoices;
        for (let index = from; ; index = tokens.behind(index)) {
            const type = tokens.types[index]!;
            const signal = this.signalAt(index);
            if (!row && !isCareful && (type === openingBracket || type === closingBracket)) {
                row = this.rowAt(index);
                passed = row ? [] : noChoices;
                const behind = row && type === openingBracket ? choice.opened.get(signal)?.[row.count] : undefined;
                if (behind) {
                    choice = behind;
                    index = row!.last;
                    row = undefined;
                    continue;
                }
            }
            const closed = row && type === closingBracket ? choice.closed.get(signal) : undefined;
            if (closed && closed.count <= row!.count - passed.length) {
                return rememberClosings(passed, signal, closed.alternative, closed.count);
            }
            const next = this.foresight.next(choice, signal);
            if (this.foresight.size > room) {
                throw new RangeError("A prediction looks into too many rules inside one another.");
            }
            if (row) {
                passed.push(choice);
                if (type === closingBracket && typeof next === "number" && next !== noneFits) {
                    return rememberClosings(passed, signal, next);
                }
                if (type === openingBracket && typeof next === "object" && !next.needsCaller) {
                    const { opened: known } = passed[0]!;
                    known.set(signal, known.get(signal) ?? []);
                    known.get(signal)![passed.length] = next;
                }
                row = index === row.last ? undefined : row;
            }
            if (next === noneFits) {
                this.hasMistake = true;
                if (!opened) {
                    return undefined;
                }
                if (!closing && this.deadEnd?.index !== index) {
                    this.deadEnd = { index, choice };
                }
                // When an error is further ahead, the alternative that got that far will find it. If the error is in brackets, the text
                // after them may still decide: a mistake in a WITH clause says nothing about the query after it. If closing brackets are
                // missing, one has to count for several, but never for a bracket that opens after it, since that would loop for ever.
                const bracket = opened.pop();
                const last: number | undefined = closing && bracket && closing > bracket.index ? closing : undefined;
                closing = bracket && (this.closingBracket(index) ?? last);
                const rest = closing && this.foresight.behindBrackets(bracket!.choice, choice.alternatives);
                if (typeof rest !== "object") {
                    return choice === start ? noneFits : rest || choice.alternatives[0];
                }
                choice = rest;
                index = closing!;
                continue;
            }
            if (typeof next === "number") {
                return next;
            }
            if (next.needsCaller) {
                return undefined;
            }
            choice = next;
            if (type === openingBracket) {
                opened?.push({ index, choice });
            } else if (type === closingBracket) {
                opened?.pop();
            }
        }
    }

    /** The rest of a long row of identical brackets. */
    private rowAt(index: number): Row | undefined {
        const known = this.rows.get(index);
        const { tokens } = this.parser;
        if (known || tokens.types[tokens.behind(index)] !== tokens.types[index]) {
            return known;
        }
        const row = [index];
        for (let next = tokens.behind(index); this.signalAt(next) === this.signalAt(index); next = tokens.behind(next)) {
            row.push(next);
        }
        row.slice(0, 1 - longRow).forEach((bracket, place) => this.rows.set(bracket, { count: row.length - place, last: row.at(-1)! }));
        return this.rows.get(index);
    }

    /** The end of the brackets around a place, if they end within the statement. */
    private closingBracket(from: number): number | undefined {
        const { tokens } = this.parser;
        const { separators } = this.parser.grammar;
        const { openingBracket, closingBracket } = this.foresight.grammar.landmarks;
        let depth = 0;
        for (let index = from; ; index = tokens.behind(index)) {
            const type = tokens.types[index]!;
            if (type === Token.EOF || separators.includes(type)) {
                return undefined;
            }
            if (type === openingBracket) {
                depth += 1;
            } else if (type === closingBracket) {
                if (depth === 0) {
                    return index;
                }
                depth -= 1;
            }
        }
    }

    /** The signal of the next token. */
    private signal(): number {
        return this.signalAt(this.parser.tokens.index);
    }

    private signalAt(index: number): number {
        const signal = this.signals[index]!;
        return signal < 0 ? this.readSignal(index) : signal;
    }

    private readSignal(index: number): number {
        const { parser } = this;
        const { tokens } = parser;
        const here = tokens.index;
        tokens.seek(index);
        const signal = this.foresight.grammar.signal(parser, tokens.nextType());
        tokens.seek(here);
        this.signals[index] = signal;
        return signal;
    }

    /** The nearest callers that can still continue, up to a count and down to the next statement. */
    private callersOf(count: number): CallStacks {
        const { grammar } = this.foresight;
        const { stacks } = grammar;
        const { openRules, depth } = this.parser;
        let result = stacks.caller;
        let level = depth - 1;
        for (let found = 0; found < count; level -= 1) {
            const { callSite, callers } = openRules[level]!;
            const known = count === Infinity ? callers : undefined;
            if (known || level === 0) {
                result = known ?? stacks.nobody;
                break;
            }
            const state = grammar.returns[callSite];
            if (state !== undefined) {
                if (grammar.awaitsStatement(state)) {
                    result = stacks.anyCallerOf(grammar.landmarks.statementRule);
                    break;
                }
                found += 1;
            }
        }
        for (level += 1; level < depth; level += 1) {
            const rule = openRules[level]!;
            const state = grammar.returns[rule.callSite];
            if (state !== undefined) {
                result = stacks.called(state, result);
            }
            if (count === Infinity) {
                rule.callers = result;
            }
        }
        return result;
    }

    /** Whether the rule can take the next token in the parser's current state. */
    public takesNext(): boolean {
        return this.foresight.grammar.takes(this.parser.state, this.signal());
    }

    /** Whether the rule can end in the parser's current state. */
    public canEnd(): boolean {
        return this.foresight.grammar.canEnd(this.parser.state);
    }

    /** The tokens that would have been right instead of the given one, if a prediction failed at it. */
    public expectedAt(tokenIndex: number): IntervalSet | undefined {
        return this.deadEnd?.index === tokenIndex ? this.foresight.expected(this.deadEnd.choice) : undefined;
    }
}
