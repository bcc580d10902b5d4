import { Transition, type ATN, type ATNState, type RuleTransition, type Vocabulary } from "antlr4ng";
import { bottom, type CallStacks } from "./callStacks.ts";

/** What a parser, or a grammar, says of itself. */
export interface GrammarNames {
    readonly atn: ATN;
    readonly ruleNames: readonly string[];
    readonly vocabulary: Pick<Vocabulary, "getDisplayName">;
}

/** Of those that can follow, so many are told. */
const mostTold = 4;

/** What can come next in the rule of a state, and `.` if the rule can be over. */
function nextIn(state: ATNState, { atn, ruleNames, vocabulary }: GrammarNames): string {
    const found = new Set<string>();
    const places = new Set([state]);
    for (const place of places) {
        if (place === atn.ruleToStopState[state.ruleIndex]) {
            found.add(".");
            continue;
        }
        for (const transition of place.transitions) {
            if (transition.transitionType === Transition.RULE) {
                found.add(ruleNames[(transition as RuleTransition).ruleIndex]!);
            } else if (transition.isEpsilon) {
                places.add(transition.target);
            } else {
                transition.label?.toArray().forEach((type) => found.add(vocabulary.getDisplayName(type)!));
            }
        }
    }
    const told = [...found];
    return told.length > mostTold ? `${told.slice(0, mostTold).join(" ")} ...` : told.join(" ");
}

function lowestText(state: number, { ruleNames }: GrammarNames): string {
    switch (state) {
        case bottom.caller:
            return "the caller";
        case bottom.callerWentOn:
            return "the caller, some tokens on";
        case bottom.nobody:
            return "the end";
        default:
            return `any caller of ${ruleNames[bottom.anyCaller - state]}`;
    }
}

/**
 * Prints call stacks: a line for each frame, with its rule and what can come next in it, and further in what waits below
 * it. What several frames stand on is printed once; the others name its number.
 */
export function callStackText(stacks: CallStacks, names: GrammarNames): string {
    const shared = new Map<CallStacks, number>();
    const seen = new Set([stacks]);
    for (const { frames } of seen) {
        for (const { below } of frames) {
            if (seen.has(below) && below.frames.length > 0 && !shared.has(below)) {
                shared.set(below, shared.size + 1);
            }
            seen.add(below);
        }
    }
    const printed = new Set<CallStacks>();
    const linesOf = (some: CallStacks, margin: string): string[] => {
        const number = shared.get(some);
        if (printed.has(some)) {
            return [`${margin}as at (${number})`];
        }
        printed.add(some);
        return some.frames.flatMap(({ state, below }, index) => {
            const place = names.atn.states[state];
            const text = place ? `${names.ruleNames[place.ruleIndex]}: ${nextIn(place, names)}` : lowestText(state, names);
            const mark = number !== undefined && index === 0 ? ` (${number})` : "";
            return [margin + text + mark, ...(below.frames.length > 0 ? linesOf(below, `${margin}  `) : [])];
        });
    };
    return linesOf(stacks, "").join("\n");
}
