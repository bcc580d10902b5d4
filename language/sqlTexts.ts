import type { EngineId } from "./engines.ts";

const mysqlSpecials = /['\\\0]/;
const mysqlEscapes: Record<string, string> = { "'": "''", "\\": "\\\\", "\0": "\\0" };

/** Returns a text in single quotes. In MySQL a backslash starts an escape, while other engines treat it as a plain character. */
export function quotedText(engine: EngineId, text: string): string {
    if (engine !== "mysql") {
        return `'${text.replaceAll("'", "''")}'`;
    }
    // The test comes first, since imports call this for every value and few contain such a character.
    return `'${mysqlSpecials.test(text) ? text.replaceAll(/['\\\0]/g, (character) => mysqlEscapes[character]!) : text}'`;
}

const hexOf = (text: string): string => Array.from(new TextEncoder().encode(text), (byte) => byte.toString(16).padStart(2, "0")).join("");

/** Returns an expression for exactly this text, of any length and with any characters. */
export function textInSql(engine: EngineId, text: string): string {
    switch (engine) {
        case "mssql":
            return `N${quotedText(engine, text)}`;
        case "sqlite":
            // A zero character would end a literal.
            return text.includes("\0") ? `cast(X'${hexOf(text)}' as text)` : quotedText(engine, text);
        case "oracle": {
            // A literal can have 4000 bytes, and each UTF-16 unit takes at most three of them.
            const parts = text.match(/[^]{1,1300}(?![\udc00-\udfff])/g) ?? [""];
            return parts.length === 1 ? quotedText(engine, text) : parts.map((part) => `to_clob(${quotedText(engine, part)})`).join(" || ");
        }
        default:
            return quotedText(engine, text);
    }
}

/** MySQL reports an account as user@host, but its statements need 'user'@'host'. Only the user may contain another "@". */
export function accountInSql(account: string): string {
    const at = account.lastIndexOf("@");
    return `${quotedText("mysql", account.slice(0, at))}@${quotedText("mysql", account.slice(at + 1))}`;
}
