import type { EngineId } from "./engines.ts";

const mysqlSpecials = /['\\\0\r]/;
const mysqlEscapes: Record<string, string> = { "'": "''", "\\": "\\\\", "\0": "\\0", "\r": "\\r" };

/** Returns a text in single quotes. In MySQL a backslash starts an escape, while other engines treat it as a plain character. */
export function quotedText(engine: EngineId, text: string): string {
    if (engine !== "mysql") {
        return `'${text.replaceAll("'", "''")}'`;
    }
    // The test comes first, since imports call this for every value and few contain such a character.
    return `'${mysqlSpecials.test(text) ? text.replaceAll(/['\\\0\r]/g, (character) => mysqlEscapes[character]!) : text}'`;
}

const hexOf = (text: string): string => Array.from(new TextEncoder().encode(text), (byte) => byte.toString(16).padStart(2, "0")).join("");

/**
 * SQL*Plus ends a statement at a line that is empty or ends with a semicolon, and joins lines after a hyphen, even inside a literal. So the
 * text's own line breaks are written as a function.
 */
const oracleLiteral = (text: string): string =>
    quotedText("oracle", text).replaceAll("\r", "' || chr(13) || '").replaceAll("\n", "' || chr(10)\n|| '");

/** Writes a text for Oracle's UNISTR, with all other characters than those of ASCII as codes. */
export const oracleCodes = (text: string): string =>
    text.replaceAll(/[^ -~]|\\/g, (character) =>
        character === "\\" ? character + character : `\\${character.charCodeAt(0).toString(16).padStart(4, "0")}`,
    );

/** Returns an expression for a text in an NCHAR or NVARCHAR2 column. A literal can have 4000 bytes, and a code has five. */
export const nationalInSql = (text: string): string =>
    (text.match(/[^]{1,400}/g) ?? [""]).map((part) => `UNISTR(${quotedText("oracle", oracleCodes(part))})`).join("\n|| ");

/** Writes a text without a part that a console would change, even inside a literal. `written` returns that part, and `quoted` writes a literal. */
export function withoutPart(text: string, part: string, written: string, quoted: (text: string) => string): string {
    if (!text.includes(part)) {
        return quoted(text);
    }
    let mark = "{cr}";
    // SQL Server may ignore the case of letters.
    for (let at = 1; text.toLowerCase().includes(mark); at++) {
        mark = `{cr${at}}`;
    }
    return `replace(${quoted(text.replaceAll(part, mark))}, ${quoted(mark)}, ${written})`;
}

/** Editors and consoles change the line breaks of a script. `character` is the function that returns a character. */
export const withoutReturns = (text: string, character: "char" | "nchar", quoted: (text: string) => string): string =>
    withoutPart(text, "\r", `${character}(13)`, quoted);

/** Returns an expression for exactly this text, of any length and with any characters. In SQL Server, PostgreSQL and MySQL it is a literal. */
export function textInSql(engine: EngineId, text: string): string {
    switch (engine) {
        case "mssql":
            return `N${quotedText(engine, text)}`;
        case "sqlite":
            // A zero character would end a literal.
            return text.includes("\0")
                ? `cast(X'${hexOf(text)}' as text)`
                : withoutReturns(text, "char", (part) => quotedText(engine, part));
        case "pgsql":
            return text.includes("\r")
                ? `E${quotedText(engine, text.replaceAll("\\", "\\\\")).replaceAll("\r", "\\r")}`
                : quotedText(engine, text);
        case "oracle": {
            // A literal can have 4000 bytes, and each UTF-16 unit takes at most three of them.
            const parts = text.match(/[^]{1,1300}(?![\udc00-\udfff])/g) ?? [""];
            return parts.length === 1
                ? oracleLiteral(text)
                : // SQL*Plus ignores lines with more than 2499 characters.
                  parts.map((part) => `to_clob(${oracleLiteral(part)})`).join("\n|| ");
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
