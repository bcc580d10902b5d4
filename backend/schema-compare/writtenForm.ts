import type { EngineId } from "../../language/engines.ts";
import { RESERVED_IDENTIFIERS } from "./reservedIdentifiers.ts";

const comments = String.raw`--[^\n]*|/\*[^]*?(?:\*/|$)`;
const doubled = String.raw`'(?:[^']|'')*'|"(?:[^"]|"")*"`;
const words = String.raw`[\p{L}_][\p{L}\p{N}_$#@]*`;

/** Tokens in which spaces and letter case matter: strings, quoted names and comments. */
const pieces = {
    mssql: String.raw`${comments}|${doubled}|\[[^\]]*\]`,
    mysql: String.raw`${comments}|#[^\n]*|'(?:[^'\\]|\\.|'')*'|"(?:[^"\\]|\\.|"")*"|${"`(?:[^`]|``)*`"}`,
    oracle: String.raw`${comments}|q'(?:\[[^]*?\]|\{[^]*?\}|\([^]*?\)|<[^]*?>|(\S)[^]*?\1)'|${doubled}`,
    pgsql: String.raw`${comments}|e'(?:[^'\\]|\\.|'')*'|\$(\w*)\$[^]*?\$\1\$|${doubled}`,
    sqlite: String.raw`${comments}|${doubled}|\[[^\]]*\]|${"`(?:[^`]|``)*`"}`,
} as const satisfies Record<EngineId, string>;

const isComment = (piece: string): boolean => /^(?:--|\/\*|#)/.test(piece);

/** In other languages, spaces at the start of a line may be part of the program. */
const hasSqlBody = (text: string): boolean => /\blanguage\s+(?:plpgsql|sql)\b/i.test(text);

export interface WrittenForms {
    /** The form of a program's or a view's text. */
    definition(text: string): string;
    /** The form of an expression or a type, without comments. */
    expression(text: string): string;
}

/**
 * Texts with the same meaning get the same form: white space doesn't matter, and neither does letter case where the language ignores it.
 * `foldsNames` says whether the database ignores the case of names.
 */
export function writtenForms(engine: EngineId, foldsNames: boolean): WrittenForms {
    const token = new RegExp(`${pieces[engine]}|${words}|\\s+|[^]`, "giu");
    const word = (text: string): string => (foldsNames || RESERVED_IDENTIFIERS.has(text.toUpperCase()) ? text.toLowerCase() : text);

    function form(text: string, withComments: boolean): string {
        const written: string[] = [];
        const isOfSql = engine === "pgsql" && hasSqlBody(text);
        for (const [piece] of text.matchAll(token)) {
            if (/^\s/.test(piece) || (isComment(piece) && !withComments)) {
                continue;
            }
            if (isComment(piece)) {
                // The line break ends a line comment.
                written.push(`${piece.replaceAll(/\s+/g, " ").trim()}${piece.startsWith("/*") ? "" : "\n"}`);
            } else if (isOfSql && /^\$\w*\$/.test(piece)) {
                written.push(form(piece.replaceAll(/^\$\w*\$|\$\w*\$$/g, ""), true));
            } else if (engine === "oracle" && /^"[A-Z][A-Z\d_$#]*"$/.test(piece)) {
                // Without its quotes, the name is the same.
                written.push(word(piece.slice(1, -1)));
            } else {
                written.push(/^[\p{L}_`]/u.test(piece) && !piece.endsWith("'") ? word(piece) : piece);
            }
        }
        return written.join(" ");
    }

    return {
        // Servers keep some words that only say how the object was created.
        definition: (text) => form(text, true).replace(/^create or (?:alter|replace) /i, "create "),
        expression: (text) => form(text, false),
    };
}
