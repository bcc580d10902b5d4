import type { Rules } from "./notation.ts";

/** A shift goes to a state, a reduction turns a number of symbols into one. */
export type Action = { shift: number } | { reduce: number; length: number } | "accept";

export interface State {
    /** By token. */
    actions: Map<number, Action>;
    /** The next state after each node. */
    next: Map<number, number>;
}

/** Positions in productions, each with the tokens that can follow the production, as bits. */
type Places = Map<number, bigint>;

/** A position is the number of its production times this, plus the number of symbols before it. */
const longest = 64;

/**
 * The states of an LALR(1) parser, which starts in state 1. Where a rule could end or continue, it continues. Other conflicts are errors,
 * and so are rules that don't accept every text, because a script is incomplete while someone is writing it. Only the `special` tokens need
 * not be accepted everywhere.
 */
export function buildStates(rules: Rules, start: string, special: string[]): State[] {
    const { symbols, tokenCount, productions } = rules;
    const startSymbol = symbols.indexOf(start);
    const { kernels, entries, targets } = findStates(rules, startSymbol);
    const faults = new Set<string>();

    const states = kernels.map((places, state): State => {
        const actions = new Map<number, Action>();
        const next = new Map<number, number>();
        targets[state]!.forEach((target, symbol) =>
            symbol < tokenCount ? actions.set(symbol, { shift: target }) : next.set(symbol, target),
        );
        const endings = [...places].filter(([place]) => place % longest === productions[Math.floor(place / longest)]!.right.length);
        // With only one choice, the next token doesn't matter. Ignoring it makes more states equal.
        const isOnlyChoice = endings.length === 1 && targets[state]!.size === 0;
        for (const [place, follow] of endings) {
            const { left, right } = productions[Math.floor(place / longest)]!;
            for (const [token, name] of symbols.slice(0, tokenCount).entries()) {
                const other = actions.get(token);
                const canFollow = ((follow >> BigInt(token)) & 1n) === 1n;
                if (!other && (canFollow || (isOnlyChoice && !special.includes(name)))) {
                    actions.set(token, { reduce: left, length: right.length });
                } else if (canFollow && typeof other === "object" && "reduce" in other) {
                    faults.add(`Both ${symbols[left]} and ${symbols[other.reduce]} could end before ${name}.`);
                }
            }
        }
        symbols
            .slice(0, tokenCount)
            .filter((name, token) => state > 0 && !actions.has(token) && !special.includes(name))
            .forEach((name) => faults.add(`Nothing accepts ${name} after ${symbols[entries[state]!]}.`));
        return { actions, next };
    });
    const reached = new Set([startSymbol, ...entries]);
    symbols.filter((_, symbol) => symbol >= tokenCount && !reached.has(symbol)).forEach((name) => faults.add(`No rule uses ${name}.`));
    if (faults.size > 0) {
        throw new Error(`The grammar has errors:\n${[...faults].join("\n")}`);
    }
    states[1]!.next.set(startSymbol, states.length);
    states.push({ actions: new Map([[0, "accept"]]), next: new Map() });
    return mergeAlike(states);
}

interface Automaton {
    /** The positions of each state in the productions. */
    kernels: Places[];
    /** The symbol that leads to each state. */
    entries: number[];
    /** The next state for each symbol, by state. */
    targets: Map<number, number>[];
}

function findStates({ symbols, tokenCount, productions }: Rules, startSymbol: number): Automaton {
    const byLeft = symbols.map((_, symbol) => productions.flatMap(({ left }, index) => (left === symbol ? [index] : [])));
    /** The tokens that can begin each symbol, as bits. */
    const firsts = symbols.map((_, symbol) => (symbol < tokenCount ? 1n << BigInt(symbol) : 0n));
    for (let grown = true; grown;) {
        grown = false;
        for (const {
            left,
            right: [first],
        } of productions) {
            const tokens = firsts[left]! | (first === undefined ? 0n : firsts[first]!);
            grown ||= tokens !== firsts[left];
            firsts[left] = tokens;
        }
    }

    /** Adds the beginnings of everything that can come next. */
    function complete(kernel: Places): Places {
        const places: Places = new Map(kernel);
        const waiting = [...kernel.keys()];
        for (let place = waiting.pop(); place !== undefined; place = waiting.pop()) {
            const [symbol, behind] = productions[Math.floor(place / longest)]!.right.slice(place % longest);
            const follow = behind === undefined ? places.get(place)! : firsts[behind]!;
            for (const production of symbol === undefined ? [] : byLeft[symbol]!) {
                const beginning = production * longest;
                const known = places.get(beginning);
                if (known === undefined || (known | follow) !== known) {
                    places.set(beginning, (known ?? 0n) | follow);
                    waiting.push(beginning);
                }
            }
        }
        return places;
    }

    const kernels: Places[] = [new Map(), new Map(byLeft[startSymbol]!.map((production) => [production * longest, 1n]))];
    const entries = [0, 0];
    const targets: Map<number, number>[] = [new Map(), new Map()];
    const known = new Map<string, number>();
    const waiting = new Set([1]);
    for (const state of waiting) {
        waiting.delete(state);
        const behind = new Map<number, Places>();
        for (const [place, follow] of complete(kernels[state]!)) {
            const symbol = productions[Math.floor(place / longest)]!.right[place % longest];
            if (symbol !== undefined) {
                behind.set(symbol, (behind.get(symbol) ?? new Map<number, bigint>()).set(place + 1, follow));
            }
        }
        for (const [symbol, kernel] of behind) {
            const key = [...kernel.keys()].toSorted((one, other) => one - other).join(" ");
            const target = known.get(key) ?? kernels.length;
            targets[state]!.set(symbol, target);
            const before = kernels[target];
            if (!before) {
                known.set(key, target);
                kernels.push(kernel);
                entries.push(symbol);
                targets.push(new Map());
                waiting.add(target);
            } else if ([...kernel].some(([place, follow]) => (before.get(place)! | follow) !== before.get(place))) {
                kernel.forEach((follow, place) => before.set(place, before.get(place)! | follow));
                waiting.add(target);
            }
        }
    }
    return { kernels: kernels.map(complete), entries, targets };
}

const sorted = <Value>(map: Map<number, Value>): [number, Value][] => [...map].toSorted(([one], [other]) => one - other);

/** Merges states that do the same, until no two are equal. */
function mergeAlike(states: State[]): State[] {
    const numbers = new Map<string, number>();
    const kept: State[] = [];
    const numberOf = states.map((state, index) => {
        // The first two states have a fixed meaning.
        const key = index < 2 ? String(index) : JSON.stringify([sorted(state.actions), sorted(state.next)]);
        const number = numbers.get(key) ?? kept.push(state) - 1;
        numbers.set(key, number);
        return number;
    });
    if (kept.length === states.length) {
        return states;
    }
    return mergeAlike(
        kept.map(({ actions, next }) => ({
            actions: new Map(
                [...actions].map(([token, action]) => [
                    token,
                    typeof action === "object" && "shift" in action ? { shift: numberOf[action.shift]! } : action,
                ]),
            ),
            next: new Map([...next].map(([symbol, target]) => [symbol, numberOf[target]!])),
        })),
    );
}
