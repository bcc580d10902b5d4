import type { EngineId } from "./engines.ts";

/** A part of a text that every server reads in the same way, whatever its settings. */
export interface Token {
    kind: "gap" | "comment" | "string" | "name" | "word" | "sign";
    /** As written. */
    text: string;
}

interface Form {
    /** In addition to white space. */
    comments: RegExp;
    /** Between the opening and closing marks, neither of which may be inside. */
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
/** A backslash escapes the next character. */
const escaped = (quote: string): string => String.raw`${quote}[^${quote}\\]*(?:(?:${quote}${quote}|\\[^])[^${quote}\\]*)*${quote}`;
const letter = String.raw`\p{L}\p{M}\p{N}_`;
const sticky = (pattern: string): RegExp => new RegExp(pattern, "uy");
/**
 * Servers read "1into" and "1e" in different ways, so nothing that belongs to a word may follow a number, except for `suffix`. A range such
 * as "1..5" consists of two numbers.
 */
const numberWith = (suffix = ""): string => String.raw`(?:\d+(?:\.(?!\.)\d*)?|\.\d+)(?:[eE][+-]?\d+)?${suffix}(?![${letter}$])`;
const number = numberWith();
const hexadecimal = String.raw`0[xX][\da-fA-F]*(?![${letter}$])`;

const lineComment = String.raw`--[^\n\r]*`;
const usual = {
    comments: sticky(lineComment),
    blockComment: sticky(String.raw`/\*`),
    words: sticky(`${number}|${hexadecimal}|(?!\\d)[${letter}$]+`),
};

const forms: Record<EngineId, Form> = {
    pgsql: {
        ...usual,
        strings: sticky(
            String.raw`[eE]${escaped("'")}|(?:[uU]&|[bBxXnN])?${singleQuoted}|\$(?<tag>(?:[a-zA-Z_][a-zA-Z_0-9]*)?)\$[^]*?\$\k<tag>\$`,
        ),
        names: sticky(`(?:[uU]&)?${doubleQuoted}`),
        words: sticky(String.raw`[\p{L}_][${letter}$]*|${number}|\$\d+(?![${letter}$])`),
        signs: sticky(String.raw`/(?!\*)|-(?!-)|\.\.|[+*<>=~!@#%^&|?.,:;()[\]` + "`]"),
    },
    mysql: {
        ...usual,
        comments: sticky(String.raw`#[^\n\r]*|--(?=[ \t\n\r]|$)[^\n\r]*`),
        // Code after "/*!" is executed.
        blockComment: sticky(String.raw`/\*(?!M?!)`),
        strings: sticky(`${escaped("'")}|${escaped('"')}`),
        names: sticky(inBackticks),
        // A name may begin with a digit, but not like "1e5". Behind a point it may: "shop.12" and "shop.1e5" are tables.
        words: sticky(String.raw`(?:(?=\d)|(?<![${letter}$\x60]))${number}|(?!\d+[eE][+-]?\d)[${letter}$]+`),
        signs: sticky(String.raw`/(?!\*)|-(?!-)|\.\.|[+*<>=!%^&|~?.,:;()@]`),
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
        words: sticky(String.raw`${number}|${hexadecimal}|(?!\d)[${letter}$@#]+`),
        signs: sticky(String.raw`/(?!\*)|-(?!-)|[+*<>=!%^&|~?.,:;(){}]`),
    },
    oracle: {
        ...usual,
        comments: sticky(String.raw`--(?!\+)[^\n\r]*`),
        // Hints are part of the statement.
        blockComment: sticky(String.raw`/\*(?!\+)`),
        strings: sticky(
            String.raw`[nN]?[qQ]'(?:\[[^]*?\]'|\{[^]*?\}'|\([^]*?\)'|<[^]*?>'|(?<mark>[^\s[{(<'])[^]*?\k<mark>')|(?<![qQ])${singleQuoted}`,
        ),
        names: sticky(doubleQuoted),
        words: sticky(String.raw`${numberWith("[fFdD]?")}|(?!\d)[${letter}$#]+|/\*\+[^*/]*\*/`),
        signs: sticky(String.raw`/(?!\*)|-(?!-)|\.\.|[+*<>=!%^&|~?.,:;()@[\]]`),
    },
};

const gaps = /[ \t\n\r]+/y;

function take(pattern: RegExp, text: string, at: number): string | undefined {
    pattern.lastIndex = at;
    return pattern.exec(text)?.[0];
}

/** On some servers, nested comments end elsewhere. */
function blockCommentAt(text: string, at: number, opening: RegExp): string | undefined {
    if (take(opening, text, at) === undefined) {
        return undefined;
    }
    const end = text.indexOf("*/", at + 2);
    const comment = end < 0 ? "/*" : text.slice(at, end + 2);
    return comment.indexOf("/*", 1) < 0 && end >= 0 ? comment : undefined;
}

const isPoint = (token: Token | undefined): boolean => token?.kind === "sign" && token.text === ".";

const isNumber = /^(?:[.\d]+(?:e[+-]?\d+)?|0x.*)$/i;

/** Whether a point between these tokens connects two names. Servers differ in how they read other points outside numbers. */
function isWithinName(before: Token | undefined, after: Token): boolean {
    const isOwner = before?.kind === "word" ? !isNumber.test(before.text) : before?.kind === "name" || /^[.)\]]$/.test(before?.text ?? "");
    return isOwner && after.kind !== "gap" && after.kind !== "comment";
}

/** Returns the tokens of a text, or undefined if a server might read it differently because of a setting or an invisible character. */
export function tokensOf(text: string, engine: EngineId): Token[] | undefined {
    const { comments, blockComment, strings, names, words, signs } = forms[engine];
    const tokens: Token[] = [];
    /** The last token that isn't white space. */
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
        // PostgreSQL continues a string on the next line, by the rules of its first part.
        if (!token || (engine === "pgsql" && token.kind === "string" && last?.kind === "string" && /^[eEuU]/.test(last.text))) {
            return undefined;
        }
        if (isPoint(tokens.at(-1)) && !isWithinName(tokens.at(-2), token)) {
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

/** In characters. Text that is indented further is easily overlooked. */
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
 * Instructions to the optimizer, which some servers find in a comment behind SELECT. A plan without them would be another query's plan. Those
 * that change settings are left out, and so are quotes, which could end somewhere else.
 */
const hint = /^\/\*\+(?![^]*\bset)[\w\s@,().]*\*\/$/i;
const takesHints = new Set<EngineId>(["mysql", "pgsql"]);

/**
 * Returns the same statements without comments and long white space. This text is then judged, shown and sent. Returns undefined if a
 * server might read the original differently.
 */
export function plainCode(text: string, engine: EngineId): string | undefined {
    const tokens = tokensOf(text, engine);
    if (!tokens) {
        return undefined;
    }
    let made = "";
    let gap = "";
    let last = "";
    for (const { kind, text: own } of tokens) {
        const isHint = kind === "comment" && takesHints.has(engine) && last === "select" && hint.test(own);
        if ((kind === "gap" || kind === "comment") && !isHint) {
            // A comment separates two words, as a space does.
            gap += kind === "gap" ? own : " ";
        } else {
            made += (gap === "" || made === "" ? "" : blankOf(gap)) + own;
            gap = "";
            last = own.toLowerCase();
        }
    }
    // Text that is now adjacent must not have a new meaning.
    return made === text || plainCode(made, engine) === made ? made : undefined;
}
