// Evaluates conditions of breakpoints: comparisons of variables with values, in PL/SQL syntax.

export interface ComparedValue {
    /**
     * Null stands for NULL, which makes any comparison with it unknown.
     */
    value: string | null;
    /** Whether the type is a text type. Two texts are compared by characters, even if they look like numbers. */
    isText: boolean;
}

/** Returns a variable's value by its path, spelled as typed. Rejects if the variable doesn't exist. */
export type ValueOfPath = (path: string[]) => Promise<ComparedValue>;

/**
 * Null means unknown, as in SQL's three-valued logic.
 */
type Truth = boolean | null;
type Test = (valueOf: ValueOfPath) => Promise<Truth>;
type Operand = (valueOf: ValueOfPath) => Promise<ComparedValue>;

/**
 * The order of the alternatives matters: `.5` is tried as a number before the dot can count as a
 * sign, and `<=` comes before `<`. The names of the groups become the kinds of words, so they must
 * match those in `Word`. The sticky flag makes each match start exactly where the last one ended.
 */
const words =
    /\s*(?:(?<text>'(?:[^']|'')*')|(?<number>\d+(?:\.\d+)?|\.\d+)|(?<name>"[^"]+"|[\p{L}_][\p{L}\p{N}_$#]*)|(?<sign><=|>=|<>|!=|[-=<>().]))/uy;

interface Word {
    kind: "text" | "number" | "name" | "sign" | "end";
    text: string;
    at: number;
}

/** In UTF-16 units. */
const longestCondition = 1000;

function wordsOf(condition: string): Word[] {
    if (condition.length > longestCondition) {
        throw new Error(`A condition can have up to ${longestCondition} characters, but this one has ${condition.length}.`);
    }
    const found: Word[] = [];
    // The expression is shared and keeps its position, so a new condition has to start from 0.
    words.lastIndex = 0;
    // Spaces at the end are left out, because the expression needs a word after any spaces and
    // would fail on them.
    const end = condition.trimEnd().length;
    while (words.lastIndex < end) {
        const from = words.lastIndex;
        const match = words.exec(condition);
        if (!match) {
            throw new Error(`A condition can't contain "${condition.slice(from).trim()}".`);
        }
        const [kind, text] = Object.entries(match.groups!).find(([, value]) => value !== undefined)!;
        found.push({ kind: kind as Word["kind"], text: text!, at: from });
    }
    // The parser can look at its current word without checking bounds, because this last word is
    // never consumed.
    return [...found, { kind: "end", text: "", at: end }];
}

/**
 * Drops zeros that don't change the value: 007.50 gives the digits 7 and the fraction 5.
 */
const numberParts = /^([-+]?)0*(\d*)(?:\.(\d*?)0*)?$/;

/** Exact for numbers of any length. All other values are compared as texts. */
function compare(one: string, other: string, areTexts: boolean): number {
    const [a, b] = areTexts ? [null, null] : [numberParts.exec(one.trim()), numberParts.exec(other.trim())];
    // The pattern also fits an empty text or a lone sign, so each side must contain a digit as
    // well.
    if (!a || !b || !/\d/.test(one) || !/\d/.test(other)) {
        return one < other ? -1 : one > other ? 1 : 0;
    }
    const decimals = Math.max(a[3]?.length ?? 0, b[3]?.length ?? 0);
    // Both numbers are scaled to the same count of decimals and compared as integers: 1.5 and 1.25
    // become 150 and 125. Nothing is rounded, as it would be with floating point. No digits at
    // all, as for 0, count as "0".
    const whole = ([, sign, digits = "", fraction = ""]: RegExpExecArray): bigint =>
        BigInt(`${digits}${fraction.padEnd(decimals, "0")}` || "0") * (sign === "-" ? -1n : 1n);
    const difference = whole(a) - whole(b);
    return difference < 0n ? -1 : difference > 0n ? 1 : 0;
}

const comparisons: Record<string, (order: number) => boolean> = {
    "=": (order) => order === 0,
    "<>": (order) => order !== 0,
    "!=": (order) => order !== 0,
    "<": (order) => order < 0,
    ">": (order) => order > 0,
    "<=": (order) => order <= 0,
    ">=": (order) => order >= 0,
};

/** Reads `inv.total > 1000 and (l_line.account is null or not l_lines(2) = 'x')`. Throws a sentence about what is wrong with it. */
export function readCondition(condition: string): Test {
    // The condition is parsed once, by functions that call each other from the loosest operator to
    // the tightest. They return closures, so no variable is read until the returned test runs, and
    // the test can run repeatedly.
    const all = wordsOf(condition);
    let at = 0;
    // A quoted name keeps its quotes in `text`, so a variable called "NULL" isn't mistaken for the
    // keyword.
    const isWord = (word: string): boolean => all[at]!.kind === "name" && all[at]!.text.toUpperCase() === word;
    // Moves on only if the word fits, so callers can try one possibility after another.
    const take = (text: string): boolean => {
        const fits = isWord(text) || (all[at]!.kind === "sign" && all[at]!.text === text);
        at += fits ? 1 : 0;
        return fits;
    };
    const expect = (text: string): void => {
        if (!take(text)) {
            wrong(`"${text}"`);
        }
    };
    function wrong(wanted: string): never {
        const { kind, text } = all[at]!;
        throw new Error(`The condition needs ${wanted} ${kind === "end" ? "at its end" : `instead of "${text}"`}.`);
    }

    function operand(): Operand {
        if (take("NULL")) {
            return async () => ({ value: null, isText: false });
        }
        const isNegative = take("-");
        const { kind, text } = all[at]!;
        if (kind === "number" || (kind === "text" && !isNegative)) {
            // The minus is a separate word and is joined to the number here; before a text or a
            // name it is an error.
            at++;
            // An empty text is NULL.
            const value = kind === "number" ? `${isNegative ? "-" : ""}${text}` : text.slice(1, -1).replaceAll("''", "'") || null;
            return async () => ({ value, isText: kind === "text" });
        }
        if (kind !== "name" || isNegative) {
            return wrong(isNegative ? "a number" : "a variable or a value");
        }
        at++;
        if (/^(?:true|false)$/i.test(text)) {
            return async () => ({ value: text.toUpperCase(), isText: false });
        }
        // `l_lines(2).account` becomes the path l_lines, 2, account. Names keep their case and
        // quotes; an index in quotes loses them.
        const path = [text];
        for (;;) {
            if (take(".")) {
                if (all[at]!.kind !== "name") {
                    wrong("a name");
                }
                path.push(all[at++]!.text);
            } else if (take("(")) {
                const { kind: of, text: index } = all[at]!;
                if (of !== "number" && of !== "text") {
                    wrong("an index");
                }
                at++;
                path.push(of === "text" ? index.slice(1, -1) : index);
                expect(")");
            } else {
                break;
            }
        }
        return (valueOf) => valueOf(path);
    }

    function comparison(): Test {
        if (take("NOT")) {
            // Calls itself rather than `either`, so NOT covers just the next comparison: `not a =
            // 1 and b = 2` means `(not a = 1) and b = 2`.
            const inner = comparison();
            return async (valueOf) => {
                const truth = await inner(valueOf);
                return truth === null ? null : !truth;
            };
        }
        if (take("(")) {
            const inner = either();
            expect(")");
            return inner;
        }
        const left = operand();
        if (take("IS")) {
            const isNot = take("NOT");
            expect("NULL");
            // Never unknown, unlike the other comparisons: for a NULL variable, IS NULL gives true
            // and IS NOT NULL gives false.
            return async (valueOf) => ((await left(valueOf)).value === null) !== isNot;
        }
        const { kind, text } = all[at]!;
        // Other signs, such as a closing parenthesis, have no entry. They stay unconsumed for the
        // caller, and the operand stands alone as a Boolean.
        const fits = kind === "sign" ? comparisons[text] : undefined;
        if (!fits) {
            // A Boolean variable doesn't need a comparison.
            return async (valueOf) => {
                const { value } = await left(valueOf);
                return value === null ? null : /^(?:true|1)$/i.test(value);
            };
        }
        at++;
        const right = operand();
        return async (valueOf) => {
            const [one, other] = [await left(valueOf), await right(valueOf)];
            // Texts are compared as such only if both sides are texts. A number variable compared
            // with '10' is therefore still compared by value.
            return one.value === null || other.value === null ? null : fits(compare(one.value, other.value, one.isText && other.isText));
        };
    }

    /** A single part can decide the result. Otherwise, an unknown part makes the result unknown. */
    function joined(word: string, part: () => Test, decides: boolean): Test {
        const tests = [part()];
        while (take(word)) {
            tests.push(part());
        }
        return async (valueOf) => {
            // Starts with the result for when no part decides: true for AND, false for OR.
            let whole: Truth = !decides;
            for (const test of tests) {
                const truth = await test(valueOf);
                if (truth === decides) {
                    // Later parts aren't evaluated, so their variables aren't looked up and can't
                    // make the test reject.
                    return decides;
                }
                // Once unknown, the result stays so unless a later part decides: unknown AND true
                // is unknown, but unknown AND false is false.
                whole = truth === null ? null : whole;
            }
            return whole;
        };
    }
    const both = (): Test => joined("AND", comparison, false);
    // OR joins groups of AND, which gives AND the tighter binding: `a or b and c` means `a or (b
    // and c)`.
    const either = (): Test => joined("OR", both, true);

    const whole = either();
    // Parsing stops at the first word that doesn't fit. Without this check, the rest of `a = 1 b =
    // 2` would be ignored silently.
    if (all[at]!.kind !== "end") {
        wrong("AND, OR or a comparison");
    }
    return whole;
}
