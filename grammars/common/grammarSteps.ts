import {
    StarLoopEntryState,
    Token,
    Transition,
    type ATN,
    type ATNState,
    type Parser,
    type PrecedencePredicateTransition,
    type PredicateTransition,
    type RuleTransition,
} from "antlr4ng";
import { bottom, CallStackTable, type CallStacks, type Frame } from "./callStacks.ts";

/** The state in which a rule continues; undefined where the rule is over. */
type Landing = number | undefined;

/** One step from a state: a token of a set, a call of a rule or a hook that holds, and the state it leads to. */
interface Way {
    readonly label: string;
    readonly to: Landing;
}

/** A condition in the grammar, and the position of its answer in a signal. */
interface Hook {
    readonly ruleIndex: number;
    readonly predIndex: number;
    readonly bit: number;
    /** The number that a yes adds to the answers. */
    readonly worth: number;
}

/** What predictions need to know about a grammar besides its network. */
export interface GrammarLandmarks {
    readonly statementRule: number;
    /** The rules of an expression, from the loosest to the tightest operators, if each kind of operator has its own rule. */
    readonly operatorRules: readonly number[];
    readonly openingBracket: number;
    readonly closingBracket: number;
}

/** What a grammar allows in each state, read from its generated network. */
export class GrammarSteps {
    public readonly stacks: CallStackTable;
    /** Whether the rule of a decision is left-recursive, as rules for operators are. */
    public readonly isRecursive: readonly boolean[];
    /** Where a rule continues after a call, by the calling state. */
    public readonly returns: Landing[] = [];
    private readonly atn: ATN;
    public readonly landmarks: GrammarLandmarks;
    /** The precedence of the operators that may follow, by state. Only set where each kind of operator has its own rule. */
    private readonly levels: (number | undefined)[];
    private readonly calls: RuleTransition[] = [];
    private readonly hooks: PredicateTransition[] = [];
    private readonly hooksBefore: (readonly Hook[])[] = [];
    private readonly tokenCount: number;
    /** Combinations of tokens and answers in the order in which they were first seen, and their numbers. */
    private readonly combinations: number[] = [];
    private readonly numbers = new Map<number, number>();
    private readonly waitsForStatement: boolean[] = [];
    /** Whether a rule can end without another token, by state. */
    private readonly ends: boolean[] = [];
    private readonly steps: Map<number, CallStacks>[] = [];
    private readonly places: (readonly Frame[])[] = [];
    private readonly ways: (readonly Way[])[] = [];
    private readonly bracketEnds: Landing[][] = [];

    public constructor(atn: ATN, landmarks: GrammarLandmarks) {
        const { statementRule, operatorRules } = landmarks;
        this.atn = atn;
        this.landmarks = landmarks;
        this.tokenCount = atn.maxTokenType + 1 - Token.EOF;
        this.stacks = new CallStackTable(
            (state, above) => this.addsNothing(state, above),
            (state) => this.canEnd(state),
        );
        this.isRecursive = atn.decisionToState.map(({ ruleIndex }) => atn.ruleToStartState[ruleIndex]!.isLeftRecursiveRule);
        const states = atn.states as ATNState[];
        for (const { stateNumber, transitions } of states) {
            for (const transition of transitions) {
                if (transition.transitionType === Transition.RULE) {
                    const call = transition as RuleTransition;
                    this.calls.push(call);
                    this.returns[stateNumber] = this.returnOf(call);
                    this.waitsForStatement[call.followState.stateNumber] = call.ruleIndex === statementRule;
                } else if (transition.transitionType === Transition.PREDICATE && this.bitOf(transition as PredicateTransition) < 0) {
                    this.hooks.push(transition as PredicateTransition);
                }
            }
        }
        if (2 ** this.hooks.length * this.tokenCount > Number.MAX_SAFE_INTEGER) {
            throw new Error(`The grammar asks ${this.hooks.length} hooks. That is too many to answer in one number.`);
        }
        this.findEnds(states.toReversed());
        this.levels = states.map(({ stateNumber, ruleIndex }) =>
            this.canEnd(stateNumber) && operatorRules.includes(ruleIndex) ? operatorRules.indexOf(ruleIndex) : undefined,
        );
    }

    /** In each pass, a few states wait for the end of a rule that is handled later. */
    private findEnds(states: readonly ATNState[]): void {
        // The remaining states have to take a token.
        let open = states.filter((state) => state.epsilonOnlyTransitions || this.isStop(state));
        for (let before = Infinity; open.length < before;) {
            before = open.length;
            open = open.filter((state) => {
                const ends = this.isStop(state) || state.transitions.some((transition) => this.leadsToEnd(transition));
                this.ends[state.stateNumber] = ends;
                return !ends;
            });
        }
    }

    private leadsToEnd(transition: Transition): boolean {
        return (
            transition.isEpsilon
            && this.canEnd(transition.target.stateNumber)
            && (transition.transitionType !== Transition.RULE || this.canEnd((transition as RuleTransition).followState.stateNumber))
        );
    }

    /** Where parsing can continue after a rule, whatever called it. */
    public placesBehind(rule: number): readonly Frame[] {
        return (this.places[rule] ??= this.findPlacesBehind(rule));
    }

    private findPlacesBehind(rule: number): Frame[] {
        const places: Frame[] = [];
        const over = new Set([rule]);
        for (const callee of over) {
            const calls = this.calls.filter(({ ruleIndex }) => ruleIndex === callee);
            places.push(...(calls.length === 0 ? this.stacks.nobody.frames : []));
            for (const call of calls) {
                const caller = call.followState.ruleIndex;
                const state = this.returnOf(call);
                if (state !== undefined) {
                    places.push({ state, below: this.stacks.anyCallerOf(caller) });
                }
                if (state === undefined || this.canEnd(state)) {
                    over.add(caller);
                }
            }
        }
        return places;
    }

    /**
     * Where a rule may end with more of the same, such as an expression with an operator, a second chance adds nothing. The same is true
     * after an operand that is a complete expression: in `a AT TIME ZONE b = c` the zone has taken the `=`.
     */
    private addsNothing(state: number, above: number): boolean {
        const level = this.levels[state];
        return level === undefined ? state === above && this.isLastLoop(this.atn.states[state]) : level >= (this.levels[above] ?? Infinity);
    }

    /** Whether the state belongs to a loop after which the rule is over. */
    private isLastLoop(state: ATNState | null | undefined): boolean {
        return state instanceof StarLoopEntryState && this.landing(state.transitions.at(-1)!.target) === undefined;
    }

    private isStop(state: ATNState): boolean {
        return state === this.atn.ruleToStopState[state.ruleIndex];
    }

    public canEnd(state: number): boolean {
        return this.ends[state] === true;
    }

    /** Whether a frame with this state waits for a statement to end. */
    public awaitsStatement(state: number): boolean {
        return state === bottom.anyCaller - this.landmarks.statementRule || this.waitsForStatement[state] === true;
    }

    /** The next token and the answers of the grammar's hooks before it, as one number. A hook may look only at the tokens around it. */
    public signal(parser: Parser, type = parser.tokenStream.LA(1)): number {
        const token = type - Token.EOF;
        let answers = 0;
        for (const { ruleIndex, predIndex, worth } of (this.hooksBefore[token] ??= this.findHooksBefore(type))) {
            answers += parser.sempred(null, ruleIndex, predIndex) ? worth : 0;
        }
        return answers === 0 ? token : this.numberOf(answers * this.tokenCount + token);
    }

    /** Large numbers make slow keys, so combinations are numbered after the tokens as they come up. */
    private numberOf(combination: number): number {
        let number = this.numbers.get(combination);
        if (number === undefined) {
            number = this.tokenCount + this.combinations.length;
            this.numbers.set(combination, number);
            this.combinations.push(combination);
        }
        return number;
    }

    private combinationOf(signal: number): number {
        return signal < this.tokenCount ? signal : this.combinations[signal - this.tokenCount]!;
    }

    /** Where a token doesn't fit after a hook, the hook's answer makes no difference. */
    private findHooksBefore(token: number): readonly Hook[] {
        return this.hooks
            .map(({ ruleIndex, predIndex, target }, bit) => ({
                ruleIndex,
                predIndex,
                bit,
                worth: 2 ** bit,
                wanted: this.atn.nextTokens(target),
            }))
            .filter(({ wanted }) => wanted.contains(token) || wanted.contains(Token.EPSILON));
    }

    public tokenOf(signal: number): number {
        return (this.combinationOf(signal) % this.tokenCount) + Token.EOF;
    }

    private holds(hook: PredicateTransition, signal: number): boolean {
        return Math.floor(this.combinationOf(signal) / this.tokenCount / 2 ** this.bitOf(hook)) % 2 === 1;
    }

    private bitOf({ ruleIndex, predIndex }: PredicateTransition): number {
        return this.hooks.findIndex((hook) => hook.ruleIndex === ruleIndex && hook.predIndex === predIndex);
    }

    /** Follows a state to the next one that has a choice or takes a token. */
    private landing(state: ATNState): Landing {
        if (this.isStop(state)) {
            return undefined;
        }
        const [only, another] = state.transitions;
        const passes = !another && (only!.transitionType === Transition.EPSILON || only!.transitionType === Transition.ACTION);
        return passes ? this.landing(only!.target) : state.stateNumber;
    }

    private returnOf({ ruleIndex, followState }: RuleTransition): Landing {
        return ruleIndex === this.landmarks.statementRule ? followState.stateNumber : this.landing(followState);
    }

    /** Where each alternative of a decision begins in a rule called with this precedence. */
    public openings(decision: number, precedence: number): Landing[][] {
        return this.atn.decisionToState[decision]!.transitions.map(({ target }) => this.openingsAt(target, precedence));
    }

    private openingsAt(state: ATNState, precedence: number): Landing[] {
        if (this.isStop(state)) {
            return [undefined];
        }
        return state.transitions.flatMap((transition) => {
            switch (transition.transitionType) {
                case Transition.PRECEDENCE: {
                    const binds = (transition as PrecedencePredicateTransition).precedence >= precedence;
                    return binds ? this.openingsAt(transition.target, precedence) : [];
                }
                case Transition.EPSILON:
                case Transition.ACTION:
                    return this.openingsAt(transition.target, precedence);
                default:
                    return [state.stateNumber];
            }
        });
    }

    /** All steps from a state within its rule. */
    public waysFrom(state: ATNState): readonly Way[] {
        return (this.ways[state.stateNumber] ??= this.isStop(state)
            ? []
            : state.transitions.flatMap((transition): readonly Way[] => {
                  switch (transition.transitionType) {
                      case Transition.RULE: {
                          const call = transition as RuleTransition;
                          const way = { label: `rule ${call.ruleIndex}`, to: this.returnOf(call) };
                          return this.canEnd(call.target.stateNumber) ? [way, ...this.waysFrom(call.followState)] : [way];
                      }
                      case Transition.PREDICATE:
                          return [{ label: `hook ${this.bitOf(transition as PredicateTransition)}`, to: this.landing(transition.target) }];
                      case Transition.EPSILON:
                      case Transition.ACTION:
                      case Transition.PRECEDENCE:
                          return this.waysFrom(transition.target);
                      default:
                          return [
                              {
                                  label: `${transition.transitionType} ${transition.label?.toString()}`,
                                  to: this.landing(transition.target),
                              },
                          ];
                  }
              }));
    }

    /** Whether a rule can take a token in a state, directly or in a rule that it calls. */
    public takes(state: number, signal: number): boolean {
        const known = this.steps[state]?.get(signal) ?? this.step(this.atn.states[state]!, signal);
        return known.frames.length > 0;
    }

    /** The stacks of a rule after it takes a token in a state, directly or in a rule that it calls. */
    public step(state: ATNState, signal: number): CallStacks {
        const steps = (this.steps[state.stateNumber] ??= new Map());
        let result = steps.get(signal);
        if (!result) {
            const { transitions } = state;
            result = this.stacks.of(this.isStop(state) ? [] : transitions.flatMap((transition) => this.take(transition, signal)));
            steps.set(signal, result);
        }
        return result;
    }

    private take(transition: Transition, signal: number): readonly Frame[] {
        const { caller } = this.stacks;
        switch (transition.transitionType) {
            case Transition.RULE: {
                const { target, followState } = transition as RuleTransition;
                const back = this.stacks.of(this.stacks.top(this.returnOf(transition as RuleTransition), caller));
                const { frames } = this.stacks.onto(this.step(target, signal), back);
                return this.canEnd(target.stateNumber) ? [...frames, ...this.step(followState, signal).frames] : frames;
            }
            case Transition.PREDICATE:
                return this.holds(transition as PredicateTransition, signal) ? this.step(transition.target, signal).frames : [];
            case Transition.EPSILON:
            case Transition.ACTION:
            case Transition.PRECEDENCE:
                return this.step(transition.target, signal).frames;
            default: {
                const fits = transition.matches(this.tokenOf(signal), Token.MIN_USER_TOKEN_TYPE, this.atn.maxTokenType);
                return fits ? this.stacks.top(this.landing(transition.target), caller) : [];
            }
        }
    }

    /** Where a rule can continue after the closing bracket, from a state inside the brackets; empty if another rule closes them. */
    public behindBrackets(state: number): readonly Landing[] {
        let result = this.bracketEnds[state];
        if (!result) {
            result = [];
            this.bracketEnds[state] = result;
            const { openingBracket, closingBracket } = this.landmarks;
            const takes = (transition: Transition, type: number): boolean =>
                transition.matches(type, Token.MIN_USER_TOKEN_TYPE, this.atn.maxTokenType);
            const inside = new Set([this.atn.states[state]!]);
            for (const place of inside) {
                for (const transition of this.isStop(place) ? [] : place.transitions) {
                    if (transition.transitionType === Transition.RULE) {
                        inside.add((transition as RuleTransition).followState);
                    } else if (takes(transition, closingBracket)) {
                        result.push(this.landing(transition.target));
                    } else if (takes(transition, openingBracket)) {
                        this.behindBrackets(transition.target.stateNumber).forEach(
                            (landing) => landing !== undefined && inside.add(this.atn.states[landing]!),
                        );
                    } else {
                        inside.add(transition.target);
                    }
                }
            }
        }
        return result;
    }
}
