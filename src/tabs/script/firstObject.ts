const part = String.raw`(?:"(?:[^"]|"")+"|\[(?:[^\]]|\]\])+\]|\x60(?:[^\x60]|\x60\x60)+\x60|[\p{L}_#@][\p{L}\p{N}_$#@]*)`;
const name = `${part}(?:\\s*\\.(?:\\s*${part})?)*`;
const kinds = "TABLE|VIEW|MATERIALIZED\\s+VIEW|PROC(?:EDURE)?|FUNCTION|TRIGGER|PACKAGE(?:\\s+BODY)?|SEQUENCE|SYNONYM|TYPE|SCHEMA|DATABASE";

/** Strings and comments, which contain no names. An unclosed one extends to the end. */
const silent = /'(?:[^']|'')*(?:'|$)|--[^\n]*|\/\*[\s\S]*?(?:\*\/|$)/g;
/** `IF NOT EXISTS (SELECT * FROM sys.objects WHERE ...)` only checks whether an object exists. */
const condition = /\bIF\s+(?:NOT\s+)?EXISTS\s*\((?:[^()]|\([^()]*\))*\)/gi;
/** A column may be named `type`, too. It is then followed by FROM or AS. */
const naming = new RegExp(
    `\\b(?:(?<!\\bDISTINCT\\s+)FROM|JOIN|INTO|UPDATE|MERGE|EXEC(?:UTE)?|CALL|TRUNCATE(?:\\s+TABLE)?|(?:${kinds})(?:\\s+IF\\s+(?:NOT\\s+)?EXISTS)?)\\s+(?:@\\w+\\s*=\\s*|TOP\\s*\\([^()]*\\)\\s*)?(?!SELECT\\b|FROM\\b|AS\\b|VALUES\\b|ONLY\\b|SET\\b|TABLE\\b|LATERAL\\b|INTO\\b)(${name})`,
    "giu",
);
/** FROM inside a function's parentheses: `EXTRACT(year FROM paid_on)`. */
const inFunction = /\b(?:EXTRACT|TRIM|SUBSTRING|OVERLAY)\s*\([^()]*$/i;

const plain = (found: string): string => found.replaceAll(/\s*\.\s*/g, ".").replaceAll(/["[\]`]/g, "");

/** Returns the first table, procedure or other object that a script names, or "". The beginning of the script is enough. */
export function firstObject(text: string): string {
    const said = text.replaceAll(silent, " ").replaceAll(condition, "");
    for (const { 1: found, index } of said.matchAll(naming)) {
        if (!inFunction.test(said.slice(Math.max(0, index - 200), index))) {
            // In `UPDATE i SET ... FROM dbo.Invoice AS i`, the object is dbo.Invoice.
            const alias = /^\w+$/.exec(found!)?.[0];
            const meant = alias && new RegExp(`\\b(?:FROM|JOIN)\\s+(${name})\\s+(?:AS\\s+)?${alias}\\b`, "iu").exec(said)?.[1];
            return plain(meant || found!);
        }
    }
    return "";
}

/** Returns the table of the first query in a Kusto script. */
export const firstTable = (text: string): string => /^([a-z_]\w*)\s*(?:\||$)/im.exec(text.replaceAll(/\/\/.*/g, ""))?.[1] ?? "";
