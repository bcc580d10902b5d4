const step = "  ";
/** Deeper parts stand as far in as this. */
const deepest = 60;

/** A string, a sign, or whatever else stands together. An end that is missing is not looked for twice. */
const tokens = /"[^"\\]*(?:\\.[^"\\]*)*"?|[[\]{},:]|[^\s"[\]{},:]+/gs;

/** Lays a JSON text out without reading its values: numbers keep their digits, names their order, and a broken text loses nothing but blanks. */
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
