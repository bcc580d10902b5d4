/** What comes before a query or an expression in PL/pgSQL, and its counterpart in plain SQL. */
const openings: readonly (readonly [opening: RegExp, query: string])[] = [
    [/^(?:return\s+query|for\s+\w+\s+in)\s+(?=select\b|with\b|insert\b|update\b|delete\b|values\b|table\b)/i, ""],
    [/^select\s+into\s+(?:strict\s+)?[\w.]+(?:\s*,\s*[\w.]+)*\s+/i, "SELECT "],
    // The values of a statement in a string.
    [/^(?:return\s+query\s+)?execute\b[^]*\busing\b(?=[^']*$)/i, "SELECT "],
    [/^for\s+\w+\s+in\b[^;]*\.\.\s*/i, "SELECT "],
    [/^raise\s+(?:\w+\s+)?'(?:[^']|'')*'\s*,/i, "SELECT "],
    [
        /^(?:(?:exit|continue)\s+(?:\w+\s+)?when|return\s+next|return\s+query\s+execute|for\s+\w+\s+in(?:\s+reverse)?|foreach\s+\w+\s+in\s+array|return|if|elsif|elseif|while|when|case|perform|assert|execute)\b/i,
        "SELECT ",
    ],
    [/^(?!(?:select|set|update)\b)[a-z_][\w.]*(?:\[[^\]]*\])?\s*:?=/i, "SELECT "],
];

/** A string, which may contain the signs of a comment, or a comment. */
const stringOrComment = /('(?:[^']|'')*')|--[^\n]*|\/\*[^]*?\*\//g;

/** Returns the beginning of a PL/pgSQL statement as plain SQL. No grammar here supports the rest of that language. */
export function asQuery(commented: string): string {
    const code = commented.replaceAll(stringOrComment, "$1");
    for (const [opening, query] of openings) {
        if (opening.test(code)) {
            return code.replace(opening, query);
        }
    }
    return code;
}
