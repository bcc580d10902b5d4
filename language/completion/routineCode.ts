/** What stands in PL/pgSQL in front of a query or an expression, and what a query would have there. */
const openings: readonly (readonly [opening: RegExp, query: string])[] = [
    [/^(?:return\s+query|for\s+\w+\s+in)\s+(?=select\b|with\b|insert\b|update\b|delete\b|values\b|table\b)/i, ""],
    [/^raise\s+(?:\w+\s+)?'(?:[^']|'')*'\s*,/i, "SELECT "],
    [
        /^(?:(?:exit|continue)\s+(?:\w+\s+)?when|return\s+next|for\s+\w+\s+in(?:\s+reverse)?|foreach\s+\w+\s+in\s+array|return|if|elsif|elseif|while|when|case|perform|assert|execute)\b/i,
        "SELECT ",
    ],
    [/^(?!(?:select|set|update)\b)[a-z_][\w.]*(?:\[[^\]]*\])?\s*:?=/i, "SELECT "],
];

/** The beginning of a statement in PL/pgSQL as SQL. No grammar here knows the rest of that language. */
export function asQuery(code: string): string {
    for (const [opening, query] of openings) {
        if (opening.test(code)) {
            return code.replace(opening, query);
        }
    }
    return code;
}
