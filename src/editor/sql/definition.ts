/*
 * Builds Monaco's editing rules and Monarch tokenizer for one SQL dialect out of its grammar. The
 * lexer's character sets and flags become pieces of regular expressions, and its word lists decide
 * between keyword, function and plain name. Tokenizing starts in `root`, enters a state of its own
 * for comments and strings, which may span lines, and pops back at their end. Monarch takes the
 * first rule that matches, so the order within a state matters.
 */
import type { languages } from "monaco-editor/editor";
import type { EngineId } from "../../../language/engines.ts";
import type { Grammar } from "../../../language/incremental/grammars/grammar.ts";

/**
 * Escapes only what has a meaning between square brackets, so the result belongs inside a
 * character class. For example, "#-" becomes "#\-".
 */
const escaped = (characters: string): string => characters.replace(/[\\\]^-]/g, "\\$&");
/**
 * Splits at everything that isn't a word character, so "A | B_C" gives A and B_C. A match without
 * results is null, hence the empty list.
 */
const wordsIn = (list: string): string[] => list.match(/\w+/g) ?? [];

/**
 * The u flag makes \p{L} stand for any letter. It also turns needless escapes into syntax errors,
 * so patterns passed in here must escape sparingly.
 */
const rule = (pattern: string, action: languages.IMonarchLanguageAction | string): [RegExp, languages.IMonarchLanguageAction] => [
    new RegExp(pattern, "u"),
    typeof action === "string" ? { token: action } : action,
];

/** The end of a string such as q'[it's]', by its beginning. */
const qQuotes = [
    ["\\[", "]"],
    ["\\{", "}"],
    ["\\(", ")"],
    ["<", ">"],
    ["(.)", "$1"],
];

/**
 * What a line ends with if the next lines belong to it. T-SQL needs no others, since its ELSE is followed by a single statement or BEGIN.
 */
const openersInTsql = "BEGIN(?:\\s+(?:TRY|CATCH))?|CASE";
/**
 * Each of these can open a block of several statements. The word must be the last on its line,
 * apart from blanks and a -- comment: "IF n > 0 THEN" indents the next line, but "IF n > 0 THEN n
 * := 1;" doesn't.
 */
const openersElsewhere = "BEGIN|CASE|THEN|ELSE|LOOP|REPEAT|DO";

/**
 * Instant colours, based on the words in the dialect's grammar. Where they are wrong, such as for strings between dollar signs, the syntax
 * tree corrects them a moment later.
 */
export function definitionOf(
    { lexer, words, rules }: Grammar,
    engine: EngineId,
): {
    conf: languages.LanguageConfiguration;
    language: languages.IMonarchLanguage;
} {
    // Functions are kept apart because their names count as such only directly before a
    // parenthesis. Elsewhere they are plain names, unless the other words or the rules contain
    // them too.
    const { function: functions, ...keywords } = words;
    // The inside of a character class without its brackets, so that the patterns below can add
    // further characters to it.
    const letters = `\\p{L}_${escaped(lexer.nameStarts)}`;
    // A digit can't come first, which leaves 12 to the number rule. A dollar sign is accepted in
    // any later place, so a$1 is one word.
    const word = `[${letters}][${letters}\\d$${escaped(lexer.nameParts)}]*`;
    const openers = engine === "mssql" ? openersInTsql : openersElsewhere;
    // The single quote is a string quote in every dialect, and the lexer may add others. The
    // `quoted` state remembers which one opened the string, so a different quote inside doesn't
    // end it.
    const quotes = `'${lexer.stringQuotes}`;
    // A square bracket ends with its counterpart, any other quote with itself. A doubled quote
    // inside a name, as in "a""b", gives two matches side by side, which get the same colour.
    const namesInQuotes = [...lexer.nameQuotes].map((quote) => (quote === "[" ? "\\[[^\\]]*\\]" : `${quote}[^${quote}]*${quote}`));

    return {
        conf: {
            comments: { lineComment: "--", blockComment: ["/*", "*/"] },
            brackets: [
                ["(", ")"],
                ["[", "]"],
            ],
            indentationRules: {
                increaseIndentPattern: new RegExp(`^(?!\\s*--).*\\b(?:${openers})\\s*(?:--.*)?$`, "i"),
                decreaseIndentPattern: /^\s*(?:END|ELSIF|ELSEIF|UNTIL)\b/i,
            },
            autoClosingPairs: ["()", "[]", "''", '""', ...(lexer.nameQuotes.includes("`") ? ["``"] : [])].map(([open, close]) => ({
                open: open!,
                close: close!,
                notIn: ["string", "comment"],
            })),
            surroundingPairs: ["()", "[]", "''", '""', "``"].map(([open, close]) => ({ open: open!, close: close! })),
        },
        language: {
            ignoreCase: true,
            unicode: true,
            keywords: [...Object.values(keywords), ...Object.values(rules)].flatMap(wordsIn).filter((word) => /^[A-Z]/.test(word)),
            functions: wordsIn(functions),
            tokenizer: {
                root: [
                    rule(lexer.dashesNeedBlank ? "--(?:\\s.*)?$" : "--.*", "comment"),
                    ...(lexer.hashComments ? [rule("#.*", "comment")] : []),
                    ...(lexer.remarks ? [rule("^\\s*rem(?:ark)?(?:\\s.*)?$", "comment")] : []),
                    rule("/\\*", { token: "comment", next: "@comment" }),
                    ...(lexer.qQuotes
                        ? qQuotes.map(([open, close]) => rule(`n?q'${open}`, { token: "string", next: `@qQuoted.${close}` }))
                        : []),
                    rule(`[nbxe]?([${quotes}])`, { token: "string", next: "@quoted.$1" }),
                    rule(`\\.\\s*${word}`, "identifier"),
                    ...(lexer.money ? [rule("\\$\\d[\\d.]*", "number")] : []),
                    rule(`[${escaped(lexer.variableSigns)}]+[${letters}\\d]+`, "variable"),
                    rule("\\d[\\w.]*", "number"),
                    rule(`${word}(?=\\()`, { cases: { "@functions": "predefined", "@keywords": "keyword", "@default": "identifier" } }),
                    rule(`${word}(?!\\.)`, { cases: { "@keywords": "keyword", "@default": "identifier" } }),
                    rule(namesInQuotes.join("|"), "identifier"),
                ],
                comment: [
                    ...(lexer.nestedComments ? [rule("/\\*", { token: "comment", next: "@push" })] : []),
                    rule("\\*/", { token: "comment", next: "@pop" }),
                    rule(".", "comment"),
                ],
                quoted: [
                    ...(lexer.escapes ? [rule("\\\\.", "string")] : []),
                    rule(`([${quotes}])`, { cases: { "$1==$S2": { token: "string", next: "@pop" }, "@default": "string" } }),
                    rule(`[^${quotes}\\\\]+|.`, "string"),
                ],
                qQuoted: [
                    rule("(.)'", { cases: { "$1==$S2": { token: "string", next: "@pop" }, "@default": "string" } }),
                    rule(".", "string"),
                ],
            },
        },
    };
}
