import { maxOracleBytes } from "./binaryValueSql.ts";

const bytes = /HEXTORAW\('([\da-f]*)'\)/g;
/** In characters. SQL*Plus ignores lines with more than 2499. */
const digitsInLine = 2000;

/** Writes a statement for a script, with its end. Oracle's SQL has no long binary literals, so these need a PL/SQL block. */
export function oracleScriptStatement(sql: string): string {
    const values: string[] = [];
    const text = sql.replaceAll(bytes, (written, digits: string) =>
        digits.length > 2 * maxOracleBytes ? `long_bytes_${values.push(digits)}` : written,
    );
    if (values.length === 0) {
        return `${sql};\n`;
    }
    const filled = values.flatMap((digits, at) => {
        const name = `long_bytes_${at + 1}`;
        const lines = digits.match(new RegExp(`.{1,${digitsInLine}}`, "g"))!;
        return [
            `DBMS_LOB.CREATETEMPORARY(${name}, TRUE);`,
            ...lines.map((line) => `DBMS_LOB.WRITEAPPEND(${name}, ${line.length / 2}, HEXTORAW('${line}'));`),
        ];
    });
    const names = values.map((_, at) => `long_bytes_${at + 1} BLOB;`);
    return `${["DECLARE", ...names, "BEGIN", ...filled, `${text};`, "END;", "/"].join("\n")}\n`;
}
