/*
 * Describes Kusto to the editor: `conf` drives brackets, comments and automatic closing, and
 * `language` splits text into coloured tokens with regular expressions. The first matching rule
 * wins, so comments and strings come before words, and a word before a parenthesis comes before
 * plain words. Only the text between triple backticks has a state of its own, which lets it run
 * over several lines.
 */
import type { languages } from "monaco-editor/editor";

/**
 * Each key opens what its value closes.
 */
const closing = { "(": ")", "[": "]", "{": "}", "'": "'", '"': '"' };
const pairs = Object.entries(closing).map(([open, close]) => ({ open, close }));

/**
 * Quotes close and surround like brackets but are missing from `brackets`, since the same sign
 * opens and closes them.
 */
export const conf: languages.LanguageConfiguration = {
    comments: { lineComment: "//" },
    brackets: [
        ["(", ")"],
        ["[", "]"],
        ["{", "}"],
    ],
    autoClosingPairs: pairs.map((pair) => ({ ...pair, notIn: ["string", "comment"] })),
    surroundingPairs: pairs,
};

/** Colours until the language service has read the script. */
export const language: languages.IMonarchLanguage = {
    keywords:
        `and as asc between by contains datatable desc distinct extend evaluate false find from getschema has in invoke join kind let limit lookup
        make-series mv-apply mv-expand nulls on or order parse partition print project project-away project-keep project-rename project-reorder range render
        sample scan search serialize set sort startswith summarize take to top true typeof union where with
        bool datetime decimal dynamic guid int long real string timespan`.split(/\s+/),
    tokenizer: {
        root: [
            [/\/\/.*/, "comment"],
            [/[hH@]*```/, "string", "@longText"],
            [/[hH]?@"(?:[^"]|"")*"|[hH]?@'(?:[^']|'')*'/, "string"],
            [/[hH]?"(?:[^"\\]|\\.)*"?|[hH]?'(?:[^'\\]|\\.)*'?/, "string"],
            [/\d[\w.]*/, "number"],
            [/[a-zA-Z_][\w-]*(?=\s*\()/, { cases: { "@keywords": "keyword", "@default": "predefined" } }],
            [/[a-z]+-[a-z-]+/, { cases: { "@keywords": "keyword", "@default": "identifier" } }],
            [/[a-zA-Z_]\w*/, { cases: { "@keywords": "keyword", "@default": "identifier" } }],
        ],
        longText: [
            [/```/, "string", "@pop"],
            [/./, "string"],
        ],
    },
};
