import { Transition, type ATN, type ATNState, type RuleTransition, type Vocabulary } from "antlr4ng";
import { bottom, type CallStacks } from "./callStacks.ts";

/** The parts of a parser or a grammar that describe it. */
export interface GrammarNames {
    readonly atn: ATN;
    readonly ruleNames: readonly string[];
    readonly vocabulary: Pick<Vocabulary, "getDisplayName">;
}

/** How many of the possible next symbols are printed. */
const mostTold = 4;

/** What can come next in a state's rule, and `.` if the rule can end. */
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
            return "the caller, after some tokens";
        case bottom.nobody:
            return "the end";
        default:
            return `any caller of ${ruleNames[bottom.anyCaller - state]}`;
    }
}

/**
 * Prints call stacks: one line for each frame, with its rule and what can come next in it, and the frames below it indented. A set of
 * stacks that several frames share is printed once; the other frames refer to it by number.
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
            return [`${margin}same as (${number})`];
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
