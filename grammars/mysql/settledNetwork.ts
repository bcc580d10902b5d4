import {
    ATNDeserializer,
    DFA,
    EpsilonTransition,
    IntervalSet,
    PredicateTransition,
    SetTransition,
    type ATN,
    type Lexer,
    type Parser,
} from "antlr4ng";

/** The grammar's network under one combination of settings, and what lexers have learnt about it. */
export interface SettledNetwork {
    readonly atn: ATN;
    readonly decisionToDFA: DFA[];
    /** The rules with a condition that doesn't hold. */
    readonly closedRules: readonly number[];
}

/** A condition of the grammar: its number, and the position of its transition. */
interface Condition {
    readonly ruleIndex: number;
    readonly predIndex: number;
    readonly state: number;
    readonly transition: number;
}

interface Settings {
    readonly conditions: readonly Condition[];
    readonly networks: Map<string, SettledNetwork>;
}

/** By the grammar's serialized network, which all its recognizers share. */
const settingsOf = new WeakMap<readonly number[], Settings>();

function findConditions({ states }: ATN, openRules: readonly number[]): Condition[] {
    return states.flatMap((from, state) =>
        (from?.transitions ?? []).flatMap((edge, transition) =>
            edge instanceof PredicateTransition && !openRules.includes(edge.ruleIndex)
                ? [{ ruleIndex: edge.ruleIndex, predIndex: edge.predIndex, state, transition }]
                : [],
        ),
    );
}

/**
 * The runtime evaluates a grammar's conditions again and again, and caches nothing that comes after one. But a server's version and its SQL
 * mode stay the same throughout a text. So each condition is evaluated once, and the paths that it forbids are removed. All recognizers
 * with the same answers share a network without conditions, and its cache. Only the conditions in the given rules stay.
 */
export function settledNetwork(recognizer: Lexer | Parser, atn: ATN, openRules: readonly number[] = []): SettledNetwork {
    let settings = settingsOf.get(recognizer.serializedATN);
    if (!settings) {
        settings = { conditions: findConditions(atn, openRules), networks: new Map() };
        settingsOf.set(recognizer.serializedATN, settings);
    }
    const { conditions, networks } = settings;
    const answers = conditions.map(({ ruleIndex, predIndex }) => recognizer.sempred(null, ruleIndex, predIndex));
    const key = answers.map(Number).join("");
    let network = networks.get(key);
    if (!network) {
        network = settle(new ATNDeserializer().deserialize(recognizer.serializedATN), conditions, answers);
        networks.set(key, network);
    }
    return network;
}

function settle(atn: ATN, conditions: readonly Condition[], answers: readonly boolean[]): SettledNetwork {
    for (const [index, { state, transition }] of conditions.entries()) {
        const { transitions } = atn.states[state]!;
        const { target } = transitions[transition]!;
        transitions[transition] = answers[index] ? new EpsilonTransition(target) : new SetTransition(target, new IntervalSet());
    }
    return {
        atn,
        decisionToDFA: atn.decisionToState.map((state, decision) => new DFA(state, decision)),
        closedRules: conditions.filter((_, index) => !answers[index]).map(({ ruleIndex }) => ruleIndex),
    };
}
