import { commentEnd, type Lexis } from "./quietStretches.ts";

const lineBreak = 10;

const isBlank = (code: number): boolean => code <= 32 || code === 0xa0 || (code > 0x7f && /[\s\x85\u200B]/.test(String.fromCharCode(code)));

/** Returns the end of the line at a position. */
export function lineEnd(text: string, at: number): number {
    const end = text.indexOf("\n", at);
    return end < 0 ? text.length : end;
}

export function pastBlanks(text: string, from: number): number {
    let at = from;
    while (at < text.length && isBlank(text.charCodeAt(at))) {
        at++;
    }
    return at;
}

/** Returns the position after the white space on a line. */
export function pastBlanksOnLine(text: string, from: number): number {
    let at = from;
    while (at < text.length && text.charCodeAt(at) !== lineBreak && isBlank(text.charCodeAt(at))) {
        at++;
    }
    return at;
}

export function pastBlanksAndComments(text: string, from: number, lexis: Lexis): number {
    for (let at = pastBlanks(text, from); ;) {
        // pg_hint_plan reads the hints before a statement.
        const isHint = lexis.isPostgres && text.startsWith("/*+", at);
        const end = isHint ? at : Math.min(commentEnd(text, at, lexis), text.length);
        if (end === at) {
            return at;
        }
        at = pastBlanks(text, end);
    }
}

export function isFirstOnLine(text: string, at: number): boolean {
    let before = at - 1;
    while (before >= 0 && text.charCodeAt(before) !== lineBreak && isBlank(text.charCodeAt(before))) {
        before--;
    }
    return before < 0 || text.charCodeAt(before) === lineBreak;
}

/** Returns the end of a part without trailing white space. */
export function withoutBlanksBehind(text: string, start: number, end: number): number {
    let last = end;
    while (last > start && isBlank(text.charCodeAt(last - 1))) {
        last--;
    }
    return last;
}
