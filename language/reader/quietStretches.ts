import type { Span } from "./pieces.ts";

/** How a language writes what is no code: strings, quoted names and comments. */
export interface Lexis {
    /** What opens a string or a quoted name. `[` is closed by `]`, each of the others by itself. */
    quotes: string;
    /** The quotes in which a backslash takes the next character. */
    escapes?: string;
    /** E'...' has such backslashes, and $tag$ ... $tag$ is a string. */
    isPostgres?: boolean;
    /** q'[...]' holds quotes. */
    qQuotes?: boolean;
    /** `#` begins a comment, two dashes do so only in front of a blank, and what stands behind `/*!` is code. */
    isMySql?: boolean;
    nestedComments?: boolean;
}

const backslash = 92;

export const isWordPart = (code: number): boolean =>
    (code >= 97 && code <= 122) || (code >= 65 && code <= 90) || (code >= 48 && code <= 57) || code === 95 || code === 36 || code > 127;

const dollarQuote = /\$(?:[a-z_\u0080-\uFFFF][\w\u0080-\uFFFF]*)?\$/iy;
const closingOf: Record<string, string> = { "[": "]", "{": "}", "(": ")", "<": ">" };

/** Behind what is found; never, if it isn't. */
const behind = (found: number, length: number): number => (found < 0 ? Infinity : found + length);

function isEscaped(text: string, at: number, from: number): boolean {
    let start = at;
    while (start > from && text.charCodeAt(start - 1) === backslash) {
        start--;
    }
    return (at - start) % 2 === 1;
}

/** Whether the letters in front of a quote are just this prefix. */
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

/** Behind a comment between marks. */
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

/** Behind the comment that begins at a place; Infinity if nothing closes it, and the place itself if none begins there. */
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

/** The same for a comment, a string or a quoted name. */
export function quietEnd(text: string, at: number, lexis: Lexis): number {
    const mark = text.charAt(at);
    if (mark !== "" && lexis.quotes.includes(mark)) {
        return quotedEnd(text, at, lexis);
    }
    if (lexis.isPostgres && mark === "$" && !isWordPart(text.charCodeAt(at - 1))) {
        dollarQuote.lastIndex = at;
        const [tag] = dollarQuote.exec(text) ?? [];
        return tag ? behind(text.indexOf(tag, at + tag.length), tag.length) : at;
    }
    return commentEnd(text, at, lexis);
}

const openings = /['"`[\-/#$]/g;

/** The comments, strings and quoted names from one place, where code stands, up to another. One that is never closed ends at Infinity. */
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

/** Whether a place lies in a comment, a string or a quoted name; code stands at the other. */
export function isQuietAt(text: string, offset: number, from: number, lexis: Lexis): boolean {
    const last = quietStretches(text, lexis, from, offset).at(-1);
    // A line comment goes on until the line does.
    return last !== undefined && (last.end > offset || (last.end === offset && /[-#]/.test(text.charAt(last.start))));
}

/** The mark that opens a comment, a string or a quoted name which nothing closes. */
export function unclosedMark(text: string, lexis: Lexis): Span | undefined {
    const last = quietStretches(text, lexis).at(-1);
    if (last?.end !== Infinity) {
        return undefined;
    }
    const [mark] = /^(?:\/\*|\$\w*\$|.)/su.exec(text.slice(last.start, last.start + 100))!;
    return { start: last.start, end: last.start + mark.length };
}
