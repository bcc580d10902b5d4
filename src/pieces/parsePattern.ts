/** A filter as typed by the user, for the object tree and the columns of a grid. */
export interface Pattern {
    /** Undefined if any part of the text may match. */
    comparison?: "=" | "<>" | "<" | ">" | "<=" | ">=";
    value: string;
    /** Whether the text was in quotation marks, which make everything plain text. */
    isQuoted: boolean;
}

const spellings: Record<string, Pattern["comparison"]> = { "!=": "<>", "≠": "<>", "≤": "<=", "≥": ">=" };

/** Returns undefined if there is nothing to search for yet. */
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
