import type { EngineId } from "./engines.ts";

/** A part of a text that every server reads alike, whatever its settings. */
export interface Token {
    kind: "gap" | "comment" | "string" | "name" | "word" | "sign";
    /** As written. */
    text: string;
}

interface Form {
    /** Besides blanks. */
    comments: RegExp;
    /** Between marks, neither of which stands within. */
    blockComment: RegExp;
    strings: RegExp;
    names: RegExp;
    words: RegExp;
    signs: RegExp;
}

const singleQuoted = String.raw`'[^']*(?:''[^']*)*'`;
const doubleQuoted = String.raw`"[^"]*(?:""[^"]*)*"`;
const inBackticks = "`[^`]*(?:``[^`]*)*`";
const inBrackets = String.raw`\[[^\]]*(?:\]\][^\]]*)*\]`;
/** A backslash takes the next character. */
const escaped = (quote: string): string => String.raw`${quote}[^${quote}\\]*(?:(?:${quote}${quote}|\\[^])[^${quote}\\]*)*${quote}`;
const letter = String.raw`\p{L}\p{M}\p{N}_`;
const sticky = (pattern: string): RegExp => new RegExp(pattern, "uy");

const lineComment = String.raw`--[^\n\r]*`;
const usual = { comments: sticky(lineComment), blockComment: sticky(String.raw`/\*`), words: sticky(`[${letter}$]+`) };

const forms: Record<EngineId, Form> = {
    pgsql: {
        ...usual,
        strings: sticky(
            String.raw`[eE]${escaped("'")}|(?:[uU]&|[bBxXnN])?${singleQuoted}|\$(?<tag>(?:[a-zA-Z_][a-zA-Z_0-9]*)?)\$[^]*?\$\k<tag>\$`,
        ),
        names: sticky(`(?:[uU]&)?${doubleQuoted}`),
        // Older servers read "1e" as two words, so a number ends where it surely does.
        words: sticky(
            String.raw`[\p{L}_][${letter}$]*|(?:\d+(?:\.(?!\.)\d*)?|\.\d+)(?:[eE][+-]?\d+)?(?![${letter}$])|\$\d+(?![${letter}$])`,
        ),
        signs: sticky(String.raw`/(?!\*)|-(?!-)|[+*<>=~!@#%^&|?.,:;()[\]` + "`]"),
    },
    mysql: {
        ...usual,
        comments: sticky(String.raw`#[^\n\r]*|--(?=[ \t\n\r]|$)[^\n\r]*`),
        // What stands behind "/*!" runs.
        blockComment: sticky(String.raw`/\*(?!M?!)`),
        strings: sticky(`${escaped("'")}|${escaped('"')}`),
        names: sticky(inBackticks),
        signs: sticky(String.raw`/(?!\*)|-(?!-)|[+*<>=!%^&|~?.,:;()@]`),
    },
    sqlite: {
        ...usual,
        strings: sticky(singleQuoted),
        names: sticky(`${doubleQuoted}|${inBackticks}|${inBrackets}`),
        signs: sticky(String.raw`/(?!\*)|-(?!-)|[+*<>=!%&|~?.,:;()@]`),
    },
    mssql: {
        ...usual,
        strings: sticky(singleQuoted),
        names: sticky(`${doubleQuoted}|${inBrackets}`),
        words: sticky(`[${letter}$@#]+`),
        signs: sticky(String.raw`/(?!\*)|-(?!-)|[+*<>=!%^&|~?.,:;(){}]`),
    },
    oracle: {
        ...usual,
        comments: sticky(String.raw`--(?!\+)[^\n\r]*`),
        // Hints are a part of the statement.
        blockComment: sticky(String.raw`/\*(?!\+)`),
        strings: sticky(
            String.raw`[nN]?[qQ]'(?:\[[^]*?\]'|\{[^]*?\}'|\([^]*?\)'|<[^]*?>'|(?<mark>[^\s[{(<'])[^]*?\k<mark>')|(?<![qQ])${singleQuoted}`,
        ),
        names: sticky(doubleQuoted),
        words: sticky(String.raw`[${letter}$#]+|/\*\+[^*/]*\*/`),
        signs: sticky(String.raw`/(?!\*)|-(?!-)|[+*<>=!%^&|~?.,:;()@[\]]`),
    },
};

const gaps = /[ \t\n\r]+/y;

function take(pattern: RegExp, text: string, at: number): string | undefined {
    pattern.lastIndex = at;
    return pattern.exec(text)?.[0];
}

/** A comment in another one ends elsewhere on some servers. */
function blockCommentAt(text: string, at: number, opening: RegExp): string | undefined {
    if (take(opening, text, at) === undefined) {
        return undefined;
    }
    const end = text.indexOf("*/", at + 2);
    const comment = end < 0 ? "/*" : text.slice(at, end + 2);
    return comment.indexOf("/*", 1) < 0 && end >= 0 ? comment : undefined;
}

/** The tokens of a text. Nothing where a server might read it in another way, because of a setting or a character that nobody sees. */
export function tokensOf(text: string, engine: EngineId): Token[] | undefined {
    const { comments, blockComment, strings, names, words, signs } = forms[engine];
    const tokens: Token[] = [];
    /** The last one that isn't blank. */
    let last: Token | undefined;
    for (let at = 0; at < text.length;) {
        const found = (kind: Token["kind"], own: string | undefined): Token | undefined =>
            own === undefined ? undefined : { kind, text: own };
        const token =
            found("gap", take(gaps, text, at))
            ?? found("comment", take(comments, text, at) ?? blockCommentAt(text, at, blockComment))
            ?? found("string", take(strings, text, at))
            ?? found("name", take(names, text, at))
            ?? found("word", take(words, text, at))
            ?? found("sign", take(signs, text, at));
        // PostgreSQL goes on with a string on the next line, by the rules of the first part.
        if (!token || (engine === "pgsql" && token.kind === "string" && last?.kind === "string" && /^[eEuU]/.test(last.text))) {
            return undefined;
        }
        if (token.kind !== "gap" && token.kind !== "comment") {
            last = token;
        }
        tokens.push(token);
        at += token.text.length;
    }
    return tokens;
}

/** In characters: what stands further to the right is easily overlooked. */
const deepest = 40;

function blankOf(gap: string): string {
    const lineEnd = Math.max(gap.lastIndexOf("\n"), gap.lastIndexOf("\r"));
    return lineEnd < 0
        ? " "
        : `\n${gap
              .slice(lineEnd + 1)
              .replaceAll("\t", "    ")
              .slice(0, deepest)}`;
}

/**
 * The same statements without comments and long blanks. What is judged, shown and sent is this text. Nothing where a server might
 * read the given one in another way.
 */
export function plainCode(text: string, engine: EngineId): string | undefined {
    const tokens = tokensOf(text, engine);
    if (!tokens) {
        return undefined;
    }
    let made = "";
    let gap = "";
    for (const { kind, text: own } of tokens) {
        if (kind === "gap" || kind === "comment") {
            // A comment parts two words as a blank does.
            gap += kind === "gap" ? own : " ";
        } else {
            made += (gap === "" || made === "" ? "" : blankOf(gap)) + own;
            gap = "";
        }
    }
    // What has moved together must not mean something new.
    return made === text || plainCode(made, engine) === made ? made : undefined;
}
