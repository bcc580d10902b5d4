import { wordsIn } from "../../language/reader/index.ts";
import { oracleCodes } from "../../language/sqlTexts.ts";
import { maxOracleBytes } from "./binaryValueSql.ts";

const bytes = /HEXTORAW\('([\da-f]*)'\)/g;
/** In bytes. SQL*Plus ignores lines with more than 2499. */
const longestLine = 2000;

/** The length of a text in UTF-8, or slightly more. Scripts are also written in the window, where there is no Buffer. */
function bytesIn(text: string): number {
    let bytes = 0;
    for (let at = 0; at < text.length; at++) {
        const code = text.codePointAt(at)!;
        bytes += code > 0x7ff ? 3 : code > 0x7f ? 2 : 1;
    }
    return bytes;
}

const inLines = (digits: string): string[] => digits.match(new RegExp(`.{1,${longestLine}}`, "g")) ?? [""];

/** Splits long literals. Two of them together can only have 2000 characters, unless one is a VARCHAR2. */
const withShortLiterals = (sql: string): string =>
    sql.replaceAll(/"[^"]*"|'([^']*(?:''[^']*)*)'/g, (written, text = "") => {
        // A character has up to four bytes.
        const parts: string[] = bytesIn(text) > longestLine ? text.match(/(?:''|[^']){1,500}/gu) : [];
        return parts.length > 0 ? `TO_CHAR('${parts.join("')\n|| TO_CHAR('")}')` : written;
    });

/** Breaks long lines at a blank that is outside of literals, names and comments, and not behind a minus. */
export function withShortLines(sql: string): string {
    // A character has up to four bytes.
    if (!sql.split("\n").some((line) => line.length > longestLine / 4)) {
        return sql;
    }
    let text = "";
    let written = 0;
    let length = 0;
    /** The line's last blank, and the line's length before the next word. */
    let blank: { start: number; end: number; length: number } | undefined;
    let last = 0;
    for (const { start, end } of wordsIn(sql, "oracle")) {
        const gap = sql.slice(last, start);
        length += gap.length;
        if (gap.includes("\n")) {
            length = 0;
            blank = undefined;
        } else if (gap !== "" && gap.trim() === "" && sql.charAt(last - 1) !== "-") {
            blank = { start: last, end: start, length };
        }
        length += bytesIn(sql.slice(start, end));
        if (length > longestLine && blank) {
            text += `${sql.slice(written, blank.start)}\n`;
            written = blank.end;
            length -= blank.length;
            blank = undefined;
        }
        last = end;
    }
    return text + sql.slice(written);
}

/** Writes a statement for a script, with its end. Oracle's SQL has no long binary literals, so these need a PL/SQL block. */
export function oracleScriptStatement(sql: string): string {
    const values: string[] = [];
    const short = sql.replaceAll(bytes, (written, digits: string) =>
        digits.length > 2 * maxOracleBytes ? `long_bytes_${values.push(digits)}` : written,
    );
    const text = withShortLines(withShortLiterals(short));
    if (values.length === 0) {
        return `${text};\n`;
    }
    const filled = values.flatMap((digits, at) => {
        const name = `long_bytes_${at + 1}`;
        return [
            `DBMS_LOB.CREATETEMPORARY(${name}, TRUE);`,
            ...inLines(digits).map((line) => `DBMS_LOB.WRITEAPPEND(${name}, ${line.length / 2}, HEXTORAW('${line}'));`),
        ];
    });
    const names = values.map((_, at) => `long_bytes_${at + 1} BLOB;`);
    return `${["DECLARE", ...names, "BEGIN", ...filled, `${text};`, "END;", "/"].join("\n")}\n`;
}

/**
 * SQL*Plus reads scripts in the character set of NLS_LANG, which often isn't UTF-8, and would store other letters. Returns a block that fails
 * in that case, to run before the first statement that isn't plain ASCII. For all other statements, the text is empty.
 */
export function lettersGuard(): (sql: string) => string {
    let isGuarded = false;
    return (sql) => {
        const [letter] = isGuarded ? [] : (/[^\0-\u007f]/u.exec(sql) ?? []);
        if (letter === undefined) {
            return "";
        }
        isGuarded = true;
        return [
            `BEGIN IF ASCIISTR('${letter}') <> '${oracleCodes(letter).toUpperCase()}' THEN`,
            "RAISE_APPLICATION_ERROR(-20000, 'This script is in UTF-8, but its letters arrive changed. Set NLS_LANG to .AL32UTF8 and start SQL*Plus again. If that doesn''t help, the database''s character set lacks some of them.');",
            "END IF; END;\n/\n",
        ].join("\n");
    };
}

/**
 * For the end of a script that has set WHENEVER SQLERROR EXIT. SQL*Plus can't restore the earlier setting, so this also applies to whatever
 * is typed next.
 */
export const stillExits = "PROMPT From now on, an error ends SQL*Plus and undoes everything that isn't committed.\n";
