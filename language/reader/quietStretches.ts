import type { Span } from "./pieces.ts";

/** How a language writes strings, quoted names and comments. */
export interface Lexis {
    /** The characters that open a string or a quoted name. `[` is closed by `]`, all others by themselves. */
    quotes: string;
    /** The quotes in which a backslash escapes the next character. */
    escapes?: string;
    /** Whether E'...' has such escapes, and $tag$ ... $tag$ is a string. */
    isPostgres?: boolean;
    /** Whether q'[...]' may contain quotes. */
    qQuotes?: boolean;
    /** Whether `#` starts a comment, two dashes only do so before white space, and the text after `/*!` is code. */
    isMySql?: boolean;
    nestedComments?: boolean;
}

const backslash = 92;

/** No two parts can match the same characters, so a text with many comments is read only once. */
const gap = String.raw`(?:\s|--[^\n]*\n|/\*[^*]*(?:\*(?!/)[^*]*)*\*/)+`;

/** Returns a sticky pattern in which each space stands for white space and comments. */
export const withGaps = (pattern: string): RegExp => new RegExp(pattern.replaceAll(" ", gap), "iy");

export const isWordPart = (code: number): boolean =>
    (code >= 97 && code <= 122) || (code >= 65 && code <= 90) || (code >= 48 && code <= 57) || code === 95 || code === 36 || code > 127;

const dollarQuote = /\$(?:[a-z_\u0080-\uFFFF][\w\u0080-\uFFFF]*)?\$/iy;
const isAfterAs = (text: string, at: number): boolean => /\bas\s+$/i.test(text.slice(Math.max(0, at - 20), at));
const closingOf: Record<string, string> = { "[": "]", "{": "}", "(": ")", "<": ">" };

/** Returns the position after a match, or Infinity if nothing was found. */
const behind = (found: number, length: number): number => (found < 0 ? Infinity : found + length);

function isEscaped(text: string, at: number, from: number): boolean {
    let start = at;
    while (start > from && text.charCodeAt(start - 1) === backslash) {
        start--;
    }
    return (at - start) % 2 === 1;
}

/** Whether the letters before a quote are exactly this prefix. */
const hasPrefix = (text: string, quote: number, letter: RegExp): boolean =>
    letter.test(text.charAt(quote - 1)) && !isWordPart(text.charCodeAt(quote - 2));

function quotedEnd(text: string, at: number, lexis: Lexis): number {
    const open = text.charAt(at);
    if (
        lexis.qQuotes
        && open === "'"
        && (hasPrefix(text, at, /q/i) || (/nq/i.test(text.slice(at - 2, at)) && hasPrefix(text, at - 1, /n/i)))
    ) {
        const mark = text.charAt(at + 1);
        return behind(text.indexOf(`${closingOf[mark] ?? mark}'`, at + 2), 2);
    }
    const close = open === "[" ? "]" : open;
    const escapes = lexis.escapes?.includes(open) || (lexis.isPostgres && open === "'" && hasPrefix(text, at, /e/i));
    let end = text.indexOf(close, at + 1);
    while (end >= 0) {
        if (escapes && isEscaped(text, end, at + 1)) {
            end = text.indexOf(close, end + 1);
        } else if (text.charAt(end + 1) === close) {
            end = text.indexOf(close, end + 2);
        } else {
            break;
        }
    }
    return behind(end, 1);
}

const commentMarks = /\/\*|\*\//g;

/** Returns the position after a block comment. */
function blockCommentEnd(text: string, at: number, isNested: boolean): number {
    if (!isNested) {
        return behind(text.indexOf("*/", at + 2), 2);
    }
    let depth = 0;
    commentMarks.lastIndex = at;
    for (let mark = commentMarks.exec(text); mark; mark = commentMarks.exec(text)) {
        depth += mark[0] === "/*" ? 1 : -1;
        if (depth === 0) {
            return commentMarks.lastIndex;
        }
    }
    return Infinity;
}

/**
 * Returns the position after the comment that starts here. Returns Infinity if the comment is never closed, and the given position if there
 * is none.
 */
export function commentEnd(text: string, at: number, lexis: Lexis): number {
    const mark = text.slice(at, at + 2);
    const isLine = mark === "--" ? !lexis.isMySql || !(text.charCodeAt(at + 2) > 32) : lexis.isMySql && mark.startsWith("#");
    if (isLine) {
        const end = text.indexOf("\n", at);
        return end < 0 ? text.length : end;
    }
    const isCode = lexis.isMySql && /^M?!/.test(text.slice(at + 2, at + 4));
    return mark === "/*" && !isCode ? blockCommentEnd(text, at, lexis.nestedComments ?? false) : at;
}

/** Returns the position after a comment, a string or a quoted name, in the same way as `commentEnd`. */
export function quietEnd(text: string, at: number, lexis: Lexis): number {
    const mark = text.charAt(at);
    if (mark !== "" && lexis.quotes.includes(mark)) {
        return quotedEnd(text, at, lexis);
    }
    // MySQL only has such strings for routines in other languages.
    if (mark === "$" && (lexis.isPostgres ? !isWordPart(text.charCodeAt(at - 1)) : lexis.isMySql && isAfterAs(text, at))) {
        dollarQuote.lastIndex = at;
        const [tag] = dollarQuote.exec(text) ?? [];
        return tag ? behind(text.indexOf(tag, at + tag.length), tag.length) : at;
    }
    return commentEnd(text, at, lexis);
}

const openings = /['"`[\-/#$]/g;

/** Returns the comments, strings and quoted names between two positions. `from` must be in code. An unclosed one ends at Infinity. */
export function quietStretches(text: string, lexis: Lexis, from = 0, to = text.length): Span[] {
    const stretches: Span[] = [];
    openings.lastIndex = from;
    for (let found = openings.exec(text); found && found.index < to; found = openings.exec(text)) {
        const start = found.index;
        const end = quietEnd(text, start, lexis);
        if (end > start) {
            stretches.push({ start, end });
        }
        openings.lastIndex = Math.max(start + 1, end);
    }
    return stretches;
}

/** Whether a position is inside a comment, a string or a quoted name. `from` must be in code. */
export function isQuietAt(text: string, offset: number, from: number, lexis: Lexis): boolean {
    const last = quietStretches(text, lexis, from, offset).at(-1);
    // A line comment includes the end of its line.
    return last !== undefined && (last.end > offset || (last.end === offset && /[-#]/.test(text.charAt(last.start))));
}

/** Words that may directly follow a string, as in `a = 'x'and b = 1`. */
const codeBehindString = /(?:and|as|collate|else|end|from|in|is|like|not|or|then|when)\b/iy;

function isInsideText(text: string, at: number): boolean {
    codeBehindString.lastIndex = at;
    return isWordPart(text.charCodeAt(at)) && !codeBehindString.test(text);
}

const opensRoutine = /\b(?:as|do)\s*$/i;

/**
 * Returns the first quote whose partner is missing, if it's clear which one. In `('a, 'b')`, words directly follow the string `'a, '`. After
 * an open `$$`, the next one isn't the end of a routine, but the beginning of another.
 */
export function missedQuote(text: string, mark: string, lexis: Lexis, stretches = quietStretches(text, lexis)): Span | undefined {
    const isRoutine = mark.startsWith("$");
    const found = stretches.find(
        ({ start, end }) =>
            text.startsWith(mark, start)
            && (isRoutine ? opensRoutine.test(text.slice(end - mark.length - 10, end - mark.length)) : isInsideText(text, end)),
    );
    return found && { start: found.start, end: found.start + mark.length };
}

/** Returns the opening mark of a comment, string or quoted name that isn't closed before the end of the text. */
export function unclosedMark(text: string, lexis: Lexis): Span | undefined {
    const stretches = quietStretches(text, lexis);
    const last = stretches.at(-1);
    if (last?.end !== Infinity) {
        return undefined;
    }
    const [mark] = /^(?:\/\*|\$\w*\$|.)/su.exec(text.slice(last.start, last.start + 100))!;
    return (mark === "/*" ? undefined : missedQuote(text, mark, lexis, stretches)) ?? { start: last.start, end: last.start + mark.length };
}
