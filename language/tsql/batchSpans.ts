export interface BatchSpan {
    start: number;
    /** Not included. */
    end: number;
}

const blank = /[\t\v\f \x85\xA0\u1680\u2000-\u200B\u2028\u2029\u202F\u205F\u3000\uFEFF]/;
const blanks = new RegExp(`${blank.source}*`, "y");
const digits = /\d*/y;
const restOfLine = /[^\r\n]*/y;

/**
 * The batches of a T-SQL script: what lies between its GO lines, comments on those included. A GO line has nothing
 * visible on it but GO and perhaps a count. GO is no word of the language: the server never sees it, and no statement
 * may read it as a name of its own. Strings, quoted names and comments end where the lexer ends them, also when they
 * are never closed.
 */
export function batchSpans(text: string): BatchSpan[] {
    const spans: BatchSpan[] = [];
    const marks = /['"[]|--|\/[/*]|GO/gi;
    const lastBracket = text.lastIndexOf("]");
    let start = 0;
    /** The end of a comment that has nothing visible before it on the line where it ends. */
    let margin = 0;
    let commentsNest = true;

    const isLineEnd = (at: number): boolean => at === text.length || text[at] === "\n" || text[at] === "\r";

    function skip(pattern: RegExp, at: number): number {
        pattern.lastIndex = at;
        pattern.test(text);
        return pattern.lastIndex;
    }

    function isFirstOnLine(at: number): boolean {
        let from = at;
        while (from > margin && blank.test(text[from - 1]!)) {
            from--;
        }
        return from === margin || isLineEnd(from - 1);
    }

    /** Behind the closing quote; behind the opening one when there is none. */
    function quotedEnd(open: number, quote: string): number {
        let end = open + 1;
        for (let close = text.indexOf(quote, end); close >= 0; close = text.indexOf(quote, close + 2)) {
            end = close + 1;
            if (text[end] !== quote) {
                break;
            }
        }
        return end;
    }

    /** Behind the closing mark; nothing when the comment has none. */
    function commentEnd(open: number): number | undefined {
        const firstClose = text.indexOf("*/", open + 2);
        if (firstClose < 0) {
            return undefined;
        }
        if (commentsNest) {
            const pairs = /\/\*|\*\//g;
            pairs.lastIndex = open;
            let depth = 0;
            for (let pair = pairs.exec(text); pair; pair = pairs.exec(text)) {
                depth += pair[0] === "/*" ? 1 : -1;
                if (depth === 0) {
                    return pairs.lastIndex;
                }
            }
            commentsNest = false;
        }
        return firstClose + 2;
    }

    const hasLineEnd = (from: number, to: number): boolean => /[\r\n]/.test(text.slice(from, to));

    /** Where the next visible thing on the line stands, if there is one. */
    function nextOnLine(from: number): number | undefined {
        let at = skip(blanks, from);
        while (text.startsWith("/*", at)) {
            const end = commentEnd(at);
            if (end === undefined) {
                return at;
            }
            if (hasLineEnd(at, end)) {
                return undefined;
            }
            at = skip(blanks, end);
        }
        return isLineEnd(at) || text.startsWith("--", at) ? undefined : at;
    }

    /** Behind GO and its count; nothing when more than that stands on the line. */
    function separatorEnd(go: number): number | undefined {
        const end = go + 2;
        const next = nextOnLine(end);
        if (next === undefined) {
            return end;
        }
        const countEnd = skip(digits, next);
        return next > end && countEnd > next && nextOnLine(countEnd) === undefined ? countEnd : undefined;
    }

    for (let mark = marks.exec(text); mark; mark = marks.exec(text)) {
        const at = mark.index;
        switch (mark[0]) {
            case "'":
            case '"':
                marks.lastIndex = quotedEnd(at, mark[0]);
                break;
            case "[":
                marks.lastIndex = at < lastBracket ? quotedEnd(at, "]") : at + 1;
                break;
            case "--":
                marks.lastIndex = skip(restOfLine, at);
                break;
            case "/*": {
                const end = commentEnd(at);
                if (end !== undefined) {
                    marks.lastIndex = end;
                    margin = hasLineEnd(at, end) || isFirstOnLine(at) ? end : margin;
                }
                break;
            }
            case "//":
                break;
            default: {
                const end = isFirstOnLine(at) ? separatorEnd(at) : undefined;
                if (end !== undefined) {
                    spans.push({ start, end: at });
                    start = end;
                }
            }
        }
    }
    spans.push({ start, end: text.length });
    return spans;
}
