/** Deeper nesting isn't indented any further. With thousands of nested parentheses, the indentation would fill the memory. */
const maxIndentedDepth = 100;

/** A keyword that starts a new line. Longer phrases come before the words that they end in. */
const clause =
    /(?<![\p{L}\p{N}_])(?:SELECT|(?:DELETE )?FROM|WHERE|GROUP BY|ORDER BY|HAVING|(?:(?:LEFT|RIGHT|INNER|OUTER|CROSS) )?JOIN|UNION|INSERT INTO|VALUES|UPDATE|SET|(?:CREATE|ALTER|DROP) TABLE|WITH)(?![\p{L}\p{N}_])/giu;
const connective = /(?<![\p{L}\p{N}_])(?:AND|OR)(?![\p{L}\p{N}_])/giu;

function breakAtParentheses(text: string): string {
    let depth = 0;
    const lineBreak = (): string => `\n${"  ".repeat(Math.min(depth, maxIndentedDepth))}`;
    return text.replaceAll(/[()]/g, (parenthesis, at: number) => {
        if (parenthesis === "(") {
            depth++;
            const next = text[at + 1];
            return next === undefined || next === ")" ? "(" : `(${lineBreak()}`;
        }
        depth = Math.max(0, depth - 1);
        return at === 0 || text[at - 1] === "(" ? ")" : `${lineBreak()})`;
    });
}

/**
 * Splits a definition into lines, so that a diff shows the clause that changed. Only for display: it also changes white space inside
 * literals and comments, so definitions are compared by their original texts.
 */
export function formatDefinitionForDiff(definition: string): string {
    if (definition.trim() === "") {
        return definition;
    }
    const clauses = definition
        .trim()
        .replaceAll(/\s+/g, " ")
        .replaceAll(";", ";\n")
        .replaceAll(clause, (keyword) => `\n${keyword.toUpperCase()}`)
        .replaceAll(/\nWHERE\s+/g, "\nWHERE\n  ")
        .replaceAll(connective, "\n  $&");
    return breakAtParentheses(clauses)
        .replaceAll(/\n\s*\n/g, "\n")
        .trim();
}
