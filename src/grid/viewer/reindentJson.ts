const step = "  ";
/** The maximum indentation depth. */
const deepest = 60;

/**
 * A string, a punctuation character, or any other run of characters. A string without an end takes the rest, so that the end isn't searched
 * for twice.
 */
const tokens = /"[^"\\]*(?:\\.[^"\\]*)*"?|[[\]{},:]|[^\s"[\]{},:]+/gs;

/**
 * Formats JSON without parsing its values: numbers keep their digits, names keep their order, and invalid text loses nothing but white
 * space.
 */
export function reindentJson(text: string): string {
    const parts: string[] = [];
    let depth = 0;
    let before = "";
    for (const [token] of text.matchAll(tokens)) {
        const opened = before === "[" || before === "{";
        const closes = token === "]" || token === "}";
        if (closes) {
            depth = Math.max(0, depth - 1);
        }
        if (opened ? !closes : closes || before === ",") {
            parts.push("\n", step.repeat(Math.min(depth, deepest)));
        } else if (before === ":") {
            parts.push(" ");
        }
        parts.push(token);
        if (token === "[" || token === "{") {
            depth += 1;
        }
        before = token;
    }
    return parts.join("");
}
