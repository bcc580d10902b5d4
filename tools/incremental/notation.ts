export interface Rules {
    /** By number: first the end of the text, then the tokens, then the symbols made from them. */
    symbols: string[];
    tokenCount: number;
    productions: Production[];
}

export interface Production {
    left: number;
    right: number[];
}

/** Alternatives, each a sequence of symbols. */
type Choice = string[][];

const isToken = (symbol: string): boolean => /^["^A-Z]/.test(symbol);

/**
 * Reads rules in the usual notation: `|`, `*`, `+`, `?` and parentheses. Names in quotes, in capitals or in `knownTokens` are tokens. A
 * rule whose name begins with an underscore creates no node, and a name like `statement.inner` appears as `statement`.
 */
export function readRules(rules: Record<string, string>, knownTokens: string[]): Rules {
    const made = new Map<string, Choice>();
    const lists = new Map<string, string>();
    const inlined = new Set<string>();

    /**
     * Replaces a symbol that always consists of one other symbol. In lists, it would add a hidden node for each item to the tree, and a
     * dump has millions of items.
     */
    function plain(sequence: string[]): Choice {
        const [symbol] = sequence;
        if (sequence.length > 1 || !symbol!.startsWith("_")) {
            return [sequence];
        }
        inlined.add(symbol!);
        return choiceOf(symbol!).flatMap(plain);
    }

    /** Lists of the same items share a symbol. */
    function listOf(items: Choice): string {
        // An item that can also begin a longer one needs its own symbol to tell them apart.
        const beginsLonger = ([symbol]: string[]): boolean => items.some((other) => other.length > 1 && other[0] === symbol);
        const choice = items.flatMap((item) => (beginsLonger(item) ? [item] : plain(item)));
        const key = JSON.stringify(choice.toSorted());
        const name = lists.get(key) ?? `_list${lists.size}`;
        lists.set(key, name);
        made.set(name, [...choice, ...choice.map((sequence) => [name, ...sequence])]);
        return name;
    }

    function choiceOf(rule: string): Choice {
        const text = rules[rule];
        if (text === undefined) {
            throw new Error(`There is no rule called ${rule}.`);
        }
        const words = text.match(/"[^"]+"|[\w.^]+|[()|*+?]/g)!;

        function item(): Choice {
            const word = words.shift()!;
            let choice: Choice = [[word]];
            if (word === "(") {
                choice = alternatives();
                words.shift();
            } else if (word.startsWith("_")) {
                // A rule that always consists of one symbol can stay a symbol, which results in fewer states.
                const inner = choiceOf(word);
                choice = isAlwaysOne(inner) ? choice : inner;
            }
            switch (words[0]) {
                case "?":
                    words.shift();
                    return [[], ...choice];
                case "*":
                    words.shift();
                    return [[], [listOf(choice)]];
                case "+":
                    words.shift();
                    return [[listOf(choice)]];
                default:
                    return choice;
            }
        }

        function alternatives(): Choice {
            const found: Choice = [];
            let sequences: Choice = [[]];
            while (words.length > 0 && words[0] !== ")") {
                if (words[0] === "|") {
                    words.shift();
                    found.push(...sequences);
                    sequences = [[]];
                } else {
                    const next = item();
                    sequences = sequences.flatMap((start) => next.map((end) => [...start, ...end]));
                }
            }
            return [...found, ...sequences];
        }

        return alternatives();
    }

    for (const rule of Object.keys(rules)) {
        const choice = choiceOf(rule);
        if (!rule.startsWith("_") || isAlwaysOne(choice)) {
            made.set(rule, choice);
        }
    }
    for (let isUsed = usedIn(made); [...inlined].some((rule) => made.has(rule) && !isUsed.has(rule)); isUsed = usedIn(made)) {
        inlined.forEach((rule) => !isUsed.has(rule) && made.delete(rule));
    }
    // Comments can be anywhere, so no rule names them.
    const used = new Set(["comment", ...usedIn(made)]);
    const tokens = [...used].filter((symbol) => knownTokens.includes(symbol) || isToken(symbol));
    const symbols = ["end", ...tokens, ...made.keys()];
    const numberOf = (symbol: string): number => {
        const number = symbols.indexOf(symbol);
        if (number < 0) {
            throw new Error(`There is no symbol called ${symbol}.`);
        }
        return number;
    };
    return {
        symbols,
        tokenCount: tokens.length + 1,
        productions: [...made].flatMap(([left, choice]) => choice.map((right) => ({ left: numberOf(left), right: right.map(numberOf) }))),
    };
}

const usedIn = (made: ReadonlyMap<string, Choice>): Set<string> => new Set([...made.values()].flat(2));

const isAlwaysOne = (choice: Choice): boolean => choice.every((sequence) => sequence.length === 1);
