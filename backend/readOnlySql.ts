const dataChanges = ["INSERT", "UPDATE", "DELETE", "MERGE"];

/**
 * Returns the first keyword of a text. For a leading WITH, returns the data change that its common table expressions seem to feed. This
 * only looks at words and never after a semicolon, so it can't decide whether a text is read-only: `WITH d AS (DELETE FROM t RETURNING *)
 * SELECT * FROM d` returns "WITH", and `SELECT 1; DROP TABLE t` returns "SELECT". To decide that, parse the text or let the server refuse
 * writes.
 */
export function statementKeyword(text: string): string | undefined {
    const words = text.trim().replaceAll(/\s+/g, " ");
    const [first = ""] = words.split(" ", 1);
    if (first === "") {
        return undefined;
    }
    const keyword = /^[!-~]+$/.test(first) ? first.toUpperCase() : first;
    if (keyword !== "WITH") {
        return keyword;
    }
    const upper = words.toUpperCase();
    return dataChanges.find((word) => upper.includes(` ${word} `) || upper.includes(`)${word}`) || upper.endsWith(` ${word}`)) ?? keyword;
}

/** Decodes the escapes of `U&'...'` texts: a doubled escape character, four digits, or "+" and six digits. */
export function decodeEscapedText(text: string, escape: string): string {
    let decoded = "";
    let position = 0;
    for (;;) {
        const at = text.indexOf(escape, position);
        if (at < 0) {
            return decoded + text.slice(position);
        }
        decoded += text.slice(position, at);
        position = at + escape.length;
        if (text.startsWith(escape, position)) {
            decoded += escape;
            position += escape.length;
            continue;
        }
        const [sequence, six, four] = /^(?:\+([\dA-Fa-f]{6})|([\dA-Fa-f]{4}))/.exec(text.slice(position, position + 7)) ?? [];
        if (sequence === undefined) {
            decoded += escape;
            continue;
        }
        const codePoint = Number.parseInt(six ?? four ?? "", 16);
        decoded += codePoint <= 0x10ffff ? String.fromCodePoint(codePoint) : escape + sequence;
        position += sequence.length;
    }
}
