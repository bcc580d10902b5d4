import { Excerpt } from "./excerpt.ts";
import type { ParserText } from "./parserText.ts";
import { PartMemory } from "./partMemory.ts";
import type { StatementFacts } from "./statementErrors.ts";

const constant = String.raw`(?:N?'(?:[^'\\]|'')*'|[-+]?[\d.]+|NULL|DEFAULT|TRUE|FALSE|0x[\da-f]*)`;
const row = String.raw`\(\s*${constant}(?:\s*,\s*${constant})*\s*\)`;
/** An item of a list that goes on behind it. */
const listed = new RegExp(String.raw`\s*,\s*(?:${constant}|${row})(?=\s*,)`, "iy");
/** A comma outside of quotes and comments. */
const comma = /'(?:[^']|'')*'|--[^\n]*|\/\*[^]*?\*\/|,/g;

/** In characters. Shorter texts are parsed at once. */
const shortest = 20_000;
/** Of a list, in items. */
const mostKept = 20;

/** A text with long lists of plain values cut down to some of them, where it has any. The others could hold no mistake. */
function withoutLongLists(text: string): Excerpt | undefined {
    const excerpt = new Excerpt(text);
    let copied = 0;
    comma.lastIndex = 0;
    for (let found = comma.exec(text); found; found = comma.exec(text)) {
        if (found[0] !== ",") {
            continue;
        }
        let start = found.index;
        let end = found.index;
        for (let items = 0; ; items++) {
            listed.lastIndex = end;
            if (!listed.test(text)) {
                break;
            }
            end = listed.lastIndex;
            start = items < mostKept ? end : start;
        }
        if (end > start) {
            excerpt.copy(copied, start);
            copied = end;
        }
        comma.lastIndex = Math.max(end, found.index + 1);
    }
    return copied > 0 ? excerpt.copy(copied, text.length) : undefined;
}

/** What a statement has in common with those that differ only in their values. */
export const shapeOf = (text: string): string => text.replace(/'(?:[^'\\]|'')*'/g, "''").replace(/\d+/g, "0");

/** The text of a routine is a string, and code all the same. */
const mayHoldCode = /\blanguage\b|^do\b/i;

/** Reads long lists only in part, and of statements that differ only in their values the first. A dump has thousands. */
export function readOnce(read: (statement: ParserText) => StatementFacts): (statement: ParserText) => StatementFacts {
    const sound = new PartMemory<boolean>();
    return (statement) => {
        const { text, closing, variables } = statement;
        if (variables.length > 0 || mayHoldCode.test(text)) {
            return read(statement);
        }
        if (text.length > shortest) {
            const excerpt = withoutLongLists(text);
            const { errors, unchecked } = read(excerpt ? { ...statement, text: excerpt.text } : statement);
            return { errors: excerpt ? errors.map((error) => ({ ...error, ...excerpt.sourceOf(error) })) : errors, unchecked };
        }
        let facts: StatementFacts | undefined;
        const isSound = sound.of(shapeOf(text) + closing, () => {
            facts = read(statement);
            return facts.errors.length === 0 && facts.unchecked === 0;
        });
        return facts ?? (isSound ? { errors: [], unchecked: 0 } : read(statement));
    };
}
