import { complaintAbout } from "../../grammars/common/syntaxMessages.ts";
import type { EngineId } from "../engines.ts";
import type { Span, Word } from "../reader/index.ts";
import type { Mistake } from "./statementErrors.ts";

/** A replacement for a part of a statement, and the mistake to report if it works. */
export interface Repair extends Span {
    written: string;
    mistake: Mistake;
    /** Whether the repair only counts if the statement then has no other mistake. */
    isLast?: true;
}

/** Whether two words differ by one letter: missing, added, replaced, or swapped with the next one. */
export function isNear(one: string, other: string): boolean {
    const [short, long] = one.length <= other.length ? [one, other] : [other, one];
    let same = 0;
    while (same < short.length && short[same] === long[same]) {
        same++;
    }
    if (long.length > short.length) {
        return long.length === short.length + 1 && short.slice(same) === long.slice(same + 1);
    }
    const isSwapped = short[same] === long[same + 1] && short[same + 1] === long[same] && short.slice(same + 2) === long.slice(same + 2);
    return isSwapped || (short.length > 3 && short.slice(same + 1) === long.slice(same + 1));
}

const unexpected = (text: string, { start, end }: Span, expected: string): Mistake => ({
    message: `${complaintAbout(text.slice(start, end)).slice(0, -1)}; expected '${expected}'.`,
    start,
    end,
});

/** Returns keywords that differ from a word by one letter. */
export function* spellings(text: string, word: Word, keywords: readonly string[]): Generator<Repair, void> {
    if (word.kind === "word" && word.key.length >= 3 && !keywords.includes(word.key)) {
        for (const meant of keywords.filter((keyword) => isNear(keyword, word.key))) {
            yield { start: word.start, end: word.end, written: meant, mistake: unexpected(text, word, meant) };
        }
    }
}

const beginsStatement = /^(?:;|BEGIN|THEN|ELSE|LOOP)$/;
const opensBlock = /^(?:AS|BEGIN|DECLARE|IS)$/;

/** Returns words that people forget before the one at which the parser fails, or write in the style of another language. */
export function* additions(text: string, words: readonly Word[], at: number, engine: EngineId, message: string): Generator<Repair, void> {
    const word = words[at];
    const before = words[at - 1];
    if (!word || !before) {
        return;
    }
    const insert = (written: string, place: Word): Repair => ({
        start: place.start,
        end: place.start,
        written: `${written} `,
        mistake: unexpected(text, place, written),
    });
    if (before.key === "(" && words[at - 2]?.key === ")") {
        yield insert(",", before);
    }
    if (
        engine === "oracle"
        && /^(?:AS|DECLARE|IS)$/.test(words.findLast(({ key }, index) => index < at && opensBlock.test(key))?.key ?? "")
    ) {
        const first = words.findLastIndex(({ key }, index) => index < at && key === ";") + 1;
        yield insert("BEGIN", words[first]!);
    }
    if (engine === "oracle" && message.endsWith("expected a name.")) {
        yield insert("BEGIN", word);
    }
    // If the parser expects one particular word, that is the answer.
    if (message.includes("; expected") && !/';'|'\)'|a statement/.test(message)) {
        return;
    }
    if (engine === "oracle") {
        const start = words.findLastIndex((one, index) => index < at && beginsStatement.test(one.key));
        const equals = words.findIndex((one, index) => index > start && one.kind === "sign" && one.key === "=");
        if (equals > 0 && equals < at && words[equals - 1]!.key !== ":") {
            const { start: from, end } = words[equals]!;
            yield { start: from, end, written: ":=", mistake: unexpected(text, { start: from, end }, ":=") };
        }
    }
    const join = words.findLastIndex((one, index) => index < at && /^(?:JOIN|ON|USING|WHERE)$/.test(one.key));
    if (words[join]?.key === "JOIN" && !/^(?:CROSS|NATURAL)$/.test(words[join - 1]?.key ?? "")) {
        // `JOIN u WHERE a = 1` and `JOIN u t.a = u.a`
        yield { ...insert("ON", word), written: "ON 1 = 1 " };
        yield insert("ON", before);
    }
    // In `SELECT t.a t.b`, the name could have been an alias.
    const name = word.key === "." ? before : word;
    if (name.kind !== "sign" && (!/^\d/.test(name.key) || name.depth > 0)) {
        yield insert(",", name);
        yield insert("AND", name);
    }
    if (engine !== "mssql") {
        yield insert(";", word);
        const gap = text.slice(words[at - 2]?.end ?? 0, before.start);
        if (gap.includes("\n", gap.trimEnd().length)) {
            yield insert(";", before);
        }
    }
}

/** Returns repairs that swap two neighbouring words: `TABLE ALTER t`. */
export function* swaps(text: string, words: readonly Word[], at: number, keywords: readonly string[]): Generator<Repair, void> {
    const isMisspelt = ({ key }: Word): boolean => !keywords.includes(key) && keywords.some((keyword) => isNear(keyword, key));
    for (const first of [at - 1, at, at - 2]) {
        const [one, other] = [words[first], words[first + 1]];
        if (one?.kind === "word" && other?.kind === "word" && one.key !== other.key && !isMisspelt(one) && !isMisspelt(other)) {
            const [left, right] = [one, other].map(({ start, end }) => text.slice(start, end));
            yield {
                start: one.start,
                end: other.end,
                written: `${right}${text.slice(one.end, other.start)}${left}`,
                mistake: { message: `Unexpected '${left}'; it belongs after '${right}'.`, start: one.start, end: one.end },
                isLast: true,
            };
        }
    }
}
