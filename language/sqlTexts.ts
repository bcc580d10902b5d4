import type { EngineId } from "./engines.ts";

const mysqlSpecials = /['\\\0]/;
const mysqlEscapes: Record<string, string> = { "'": "''", "\\": "\\\\", "\0": "\\0" };

/** A text in single quotes. MySQL takes a backslash for the start of an escape, the other engines for itself. */
export function quotedText(engine: EngineId, text: string): string {
    if (engine !== "mysql") {
        return `'${text.replaceAll("'", "''")}'`;
    }
    // The test first: imports call this for every value, and few have such a character.
    return `'${mysqlSpecials.test(text) ? text.replaceAll(/['\\\0]/g, (character) => mysqlEscapes[character]!) : text}'`;
}

const hexOf = (text: string): string => Array.from(new TextEncoder().encode(text), (byte) => byte.toString(16).padStart(2, "0")).join("");

/** An expression that gives exactly this text, of any length and with any characters. */
export function textInSql(engine: EngineId, text: string): string {
    switch (engine) {
        case "mssql":
            return `N${quotedText(engine, text)}`;
        case "sqlite":
            // A literal ends at a zero.
            return text.includes("\0") ? `cast(X'${hexOf(text)}' as text)` : quotedText(engine, text);
        case "oracle": {
            // A literal holds 4000 bytes, and each UTF-16 unit takes at most three of them.
            const parts = text.match(/[^]{1,1300}(?![\udc00-\udfff])/g) ?? [""];
            return parts.length === 1 ? quotedText(engine, text) : parts.map((part) => `to_clob(${quotedText(engine, part)})`).join(" || ");
        }
        default:
            return quotedText(engine, text);
    }
}

/** MySQL tells an account as user@host, and its statements want 'user'@'host'. Only the user may contain a further "@". */
export function accountInSql(account: string): string {
    const at = account.lastIndexOf("@");
    return `${quotedText("mysql", account.slice(0, at))}@${quotedText("mysql", account.slice(at + 1))}`;
}
