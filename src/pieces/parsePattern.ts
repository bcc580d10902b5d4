/** What is typed to leave out all that doesn't fit, in the tree of objects and above the columns of a grid. */
export interface Pattern {
    /** Missing where a part of the text is enough. */
    comparison?: "=" | "<>" | "<" | ">" | "<=" | ">=";
    value: string;
    /** In quotation marks everything is plain text. */
    isQuoted: boolean;
}

const spellings: Record<string, Pattern["comparison"]> = { "!=": "<>", "≠": "<>", "≤": "<=", "≥": ">=" };

/** Nothing where there is nothing to look for yet. */
export function parsePattern(typed: string): Pattern | undefined {
    const text = typed.trim();
    const [sign = ""] = /^(?:<>|!=|<=|>=|[=≠<>≤≥])/.exec(text) ?? [];
    const rest = text.slice(sign.length).trimStart();
    if (rest === "") {
        return undefined;
    }
    const isQuoted = /^".*"$/s.test(rest) && rest.length > 1;
    return {
        ...(sign !== "" && { comparison: spellings[sign] ?? (sign as Pattern["comparison"]) }),
        value: isQuoted ? rest.slice(1, -1) : rest,
        isQuoted,
    };
}
