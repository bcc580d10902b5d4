import { IntervalSet, Token, type ATN } from "antlr4ng";
import { AnswerTable } from "./answerTable.ts";
import { bottom, type CallStacks, type Frame } from "./callStacks.ts";
import { GrammarSteps, type GrammarLandmarks } from "./grammarSteps.ts";

/** The alternatives of a decision that fit so far, each with the stacks that it has reached. */
export class Choice {
    public readonly alternatives: readonly number[];
    public readonly stacks: readonly CallStacks[];
    /** The result of the next token: another choice, the number of the only alternative left, or `noneFits`. */
    public readonly next = new Map<number, Choice | number>();
    /** The result of several identical opening brackets, by their signal and count. */
    public readonly opened = new Map<number, Choice[]>();
    /** After how many identical closing brackets only one alternative is left, by their signal. */
    public readonly closed = new Map<number, { count: number; alternative: number }>();
    /** Whether the caller of the rule decides which alternatives fit. */
    public readonly needsCaller: boolean;

    public constructor(alternatives: readonly number[], stacks: readonly CallStacks[]) {
        this.alternatives = alternatives;
        this.stacks = stacks;
        this.needsCaller = stacks.some(({ frames }) => frames.some(({ state }) => state === bottom.callerWentOn));
    }
}

export const noneFits = 0;

/** About 200 MB. Hand-written scripts come nowhere near this, but thousands of nested brackets do. */
export const mostStacks = 400_000;

/** What predictions have learnt so far. All parsers of a grammar share it. */
export class Foresight {
    public readonly grammar: GrammarSteps;
    /** The alternative that the next token alone determines, by the key of the decision. */
    public readonly answers = new AnswerTable();
    /** How often more callers had to be included, by the key of the decision. */
    public readonly turns = new AnswerTable();
    /** Where a rule is certain to continue or end, by state. */
    public readonly calm = new AnswerTable();
    private readonly atn: ATN;
    private readonly starts = new Map<CallStacks, Map<number, Choice>>();
    private readonly choices = new Map<string, Choice>();
    private readonly covered = new Map<number, boolean>();

    public constructor(atn: ATN, landmarks: GrammarLandmarks) {
        this.atn = atn;
        this.grammar = new GrammarSteps(atn, landmarks);
    }

    /** A comparison takes about an eighth of the memory of a set of stacks. */
    public get size(): number {
        return this.grammar.stacks.size + this.covered.size / 8;
    }

    public keyOf(decision: number, precedence: number): number {
        return precedence * this.atn.decisionToState.length + decision;
    }

    /** All alternatives of a decision in a rule with this precedence and these callers. */
    public start(decision: number, precedence: number, callers: CallStacks): Choice {
        let starts = this.starts.get(callers);
        if (!starts) {
            starts = new Map();
            this.starts.set(callers, starts);
        }
        const key = this.keyOf(decision, precedence);
        let start = starts.get(key);
        if (!start) {
            start = this.findStart(decision, precedence, callers);
            starts.set(key, start);
        }
        return start;
    }

    private findStart(decision: number, precedence: number, callers: CallStacks): Choice {
        const { stacks } = this.grammar;
        const openings = this.grammar
            .openings(decision, precedence)
            .map((states) => stacks.of(states.flatMap((state) => stacks.top(state, callers))));
        return new Choice(
            openings.map((_, index) => index + 1),
            openings,
        );
    }

    public next(choice: Choice, signal: number): Choice | number {
        return choice.next.get(signal) ?? this.findNext(choice, signal);
    }

    private findNext(choice: Choice, signal: number): Choice | number {
        const alternatives: number[] = [];
        const stacks: CallStacks[] = [];
        for (const [index, alternative] of choice.alternatives.entries()) {
            const frames = this.after(choice.stacks[index]!, signal).frames.filter(
                (frame) => !stacks.some((earlier) => this.covers(earlier, frame)),
            );
            if (frames.length > 0) {
                alternatives.push(alternative);
                stacks.push(this.grammar.stacks.of(frames));
            }
        }
        const result = alternatives.length > 1 ? this.choiceOf(alternatives, stacks) : (alternatives[0] ?? noneFits);
        choice.next.set(signal, result);
        return result;
    }

    /**
     * Continues after brackets whose content has a mistake. `choice` has just taken the opening bracket. Of its alternatives, only those
     * that got as far as the mistake remain, and they go on after the closing bracket.
     */
    public behindBrackets({ alternatives, stacks }: Choice, remaining: readonly number[]): Choice | number {
        const fitting: number[] = [];
        const closed: CallStacks[] = [];
        for (const [index, alternative] of alternatives.entries()) {
            const frames = remaining.includes(alternative) ? this.closed(stacks[index]!) : [];
            if (frames.length > 0) {
                fitting.push(alternative);
                closed.push(this.grammar.stacks.of(frames));
            }
        }
        return fitting.length > 1 ? this.choiceOf(fitting, closed) : (fitting[0] ?? noneFits);
    }

    /** A bracket is closed in the rule that opened it, or else in a caller. */
    private closed({ frames }: CallStacks): readonly Frame[] {
        const { grammar } = this;
        return frames
            .filter(({ state }) => state >= 0)
            .flatMap(({ state, below }) => {
                const landings = grammar.behindBrackets(state);
                return landings.length > 0 ? landings.flatMap((landing) => grammar.stacks.top(landing, below)) : this.closed(below);
            });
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

    /** The stacks after taking a token. */
    public after(stacks: CallStacks, signal: number): CallStacks {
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

    /** The stacks after a frame's own rule takes the token. */
    private taken({ state, below }: Frame, signal: number): readonly Frame[] {
        return this.grammar.stacks.onto(this.grammar.step(this.atn.states[state]!, signal), below).frames;
    }

    /** Whether everything that fits on top of a frame also fits these stacks. The frame's alternative can't win any more then. */
    private covers(stacks: CallStacks, other: Frame): boolean {
        return stacks.frames.some(
            (frame) =>
                (frame.state === other.state && this.coversAll(frame.below, other.below))
                || (this.grammar.canEnd(frame.state) && this.covers(frame.below, other)),
        );
    }

    /** The same for several stacks, which wait for a rule above them to end. */
    private coversAll(stacks: CallStacks, others: CallStacks): boolean {
        if (stacks === others) {
            return true;
        }
        const key = stacks.id * 2 ** 26 + others.id;
        let result = this.covered.get(key);
        if (result === undefined) {
            const { grammar } = this;
            const [other] = others.frames;
            result =
                others.frames.length === 1
                    ? stacks.frames.some(
                          (frame) =>
                              (frame.state === other!.state && this.coversAll(frame.below, other!.below))
                              // Both are at the same place of a statement, and differ only in the lists that it may belong to.
                              || (grammar.awaitsStatement(frame.state)
                                  && grammar.awaitsStatement(other!.state)
                                  && this.goesOnLike(frame, other!))
                              || (grammar.canEnd(frame.state) && this.coversAll(frame.below, others)),
                      )
                    : others.frames.every((frame) => this.coversAll(stacks, grammar.stacks.of([frame])));
            this.covered.set(key, result);
        }
        return result;
    }

    /** Whether a list of statements can continue and end in every way that another can. */
    private goesOnLike(list: Frame, other: Frame): boolean {
        const { stacks } = this.grammar;
        const compared = new Set<string>();
        const follows = (own: CallStacks, others: CallStacks): boolean => {
            const pair = `${own.id} ${others.id}`;
            if (own === others || compared.has(pair)) {
                return true;
            }
            compared.add(pair);
            const ways = this.waysFrom(own);
            return [...this.waysFrom(others)].every(
                ([label, frames]) => ways.has(label) && follows(stacks.of(ways.get(label)!), stacks.of(frames)),
            );
        };
        return follows(stacks.of([list]), stacks.of([other]));
    }

    private waysFrom({ frames }: CallStacks): Map<string, Frame[]> {
        const ways = new Map<string, Frame[]>();
        const places = new Set(frames);
        for (const place of places) {
            const { state, below } = place;
            if (state <= bottom.anyCaller) {
                this.grammar.placesBehind(bottom.anyCaller - state).forEach((other) => places.add(other));
            } else if (state < 0) {
                ways.set(`bottom ${state}`, []);
            } else {
                for (const { label, to } of this.grammar.waysFrom(this.atn.states[state]!)) {
                    ways.set(label, [...(ways.get(label) ?? []), ...this.grammar.stacks.top(to, below)]);
                }
                if (this.grammar.canEnd(state)) {
                    below.frames.forEach((other) => places.add(other));
                }
            }
        }
        return ways;
    }

    /** The tokens that any alternative could take next. */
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
