// MySQL and MariaDB end the session when a statement is longer than they allow, which is 16 MB by default. In a statement, each byte of a
// binary value takes two characters.
import type { AskRows } from "../catalogQuery.ts";

/** In UTF-16 units. All servers accept statements of this length. */
export const usualLength = 1_000_000;
const partLength = 500_000;

/** Returns the position behind a literal or a quoted name. */
function endOf(sql: string, from: number): number {
    if (sql[from] === "`") {
        return sql.indexOf("`", from + 1) + 1;
    }
    const marks = /['\\]/g;
    marks.lastIndex = from + 1;
    for (let mark = marks.exec(sql); mark; mark = marks.exec(sql)) {
        if (mark[0] === "'" && sql[mark.index + 1] !== "'") {
            return mark.index + 1;
        }
        marks.lastIndex = mark.index + 2;
    }
    return sql.length;
}

/** Splits the inside of a literal. Escaped characters and surrogate pairs stay together. */
function partsOf(text: string): string[] {
    const parts: string[] = [];
    for (let from = 0, to: number; from < text.length; from = to) {
        to = from + partLength;
        let before = to;
        while (before > from && /['\\]/.test(text.charAt(before - 1))) {
            before--;
        }
        to += (to - before) % 2 === 1 || /[\udc00-\udfff]/.test(text.charAt(to)) ? 1 : 0;
        parts.push(text.slice(from, to));
    }
    return parts;
}

/** Puts long values together in variables of the session, and returns the statement with these variables. */
export async function withVariables(ask: AskRows, sql: string): Promise<string> {
    const written: string[] = [];
    let done = 0;
    const openings = /['`]/g;
    for (let opening = openings.exec(sql); opening; opening = openings.exec(sql)) {
        const from = opening.index;
        const to = endOf(sql, from);
        openings.lastIndex = to;
        if (to - from <= partLength || opening[0] === "`") {
            continue;
        }
        const prefix = /x/i.test(sql.charAt(from - 1)) ? "X" : "";
        const variable = `@long${written.length}`;
        for (const [at, part] of partsOf(sql.slice(from + 1, to - 1)).entries()) {
            const literal = `${prefix}'${part}'`;
            await ask({ text: `SET ${variable} = ${at === 0 ? literal : `CONCAT(${variable}, ${literal})`}` });
        }
        const [[isLost] = []] = await ask({ text: `SELECT ${variable} IS NULL` });
        if (isLost === "1") {
            throw new Error("A value is longer than the server allows. Increase its max_allowed_packet, or leave this row out.");
        }
        // Unlike a literal, a variable can't be compared with a column that has another collation.
        written.push(sql.slice(done, from - prefix.length), prefix ? variable : `(${variable} COLLATE utf8mb4_bin)`);
        done = to;
    }
    return written.join("") + sql.slice(done);
}
