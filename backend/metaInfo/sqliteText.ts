// Parses SQLite's stored CREATE statements, for properties that no pragma returns.

import { quotedText } from "../../language/sqlTexts.ts";

export interface Token {
    text: string;
    from: number;
    to: number;
}

const token =
    /--[^\n]*|\/\*[^]*?(?:\*\/|$)|'(?:[^']|'')*'|"(?:[^"]|"")*"|`(?:[^`]|``)*`|\[[^\]]*\]|[\p{L}_$][\p{L}\p{N}_$]*|\d[\w.]*|\s+|./gsu;

export const allTokens = (text: string): Token[] =>
    [...text.matchAll(token)].map((found) => ({ text: found[0], from: found.index, to: found.index + found[0].length }));

/** Neither white space nor a comment. MySQL runs comments that begin with a version. */
export const isCode = ({ text }: Token): boolean => !/^(?:--|\/\*(?!M?!\d)|\s)/.test(text);

export const tokensOf = (text: string): Token[] => allTokens(text).filter(isCode);

export function unquote(name: string): string {
    const quote = name[0]!;
    if (quote === "[") {
        return name.slice(1, -1);
    }
    return /["'`]/.test(quote) ? name.slice(1, -1).replaceAll(quote + quote, quote) : name;
}

/**
 * If no column has that name, SQLite still reads a double-quoted name as a string, but it doesn't accept such an expression in a new
 * object.
 */
export function withPlainTexts(expression: string, columns: ReadonlySet<string>): string {
    const tokens = allTokens(expression);
    const isText = ({ text }: Token, at: number): boolean =>
        text.startsWith('"') && !/^[(.]$/.test(tokens[at + 1]?.text ?? "") && !columns.has(unquote(text).toLowerCase());
    return tokens.map((found, at) => (isText(found, at) ? quotedText("sqlite", unquote(found.text)) : found.text)).join("");
}

/** The parts between the commas of the first parentheses at or after `from`, and the position where the parentheses end. */
function inParentheses(tokens: Token[], from: number): { pieces: Token[][]; end: number } {
    const pieces: Token[][] = [[]];
    let depth = 0;
    let at = from;
    for (; at < tokens.length; at++) {
        const { text } = tokens[at]!;
        depth -= Number(text === ")");
        if (text === ")" && depth === 0) {
            break;
        }
        if (depth === 1 && text === ",") {
            pieces.push([]);
        } else if (depth > 0) {
            pieces.at(-1)!.push(tokens[at]!);
        }
        depth += Number(text === "(");
    }
    return { pieces, end: at };
}

const textOf = (text: string, piece: Token[]): string => (piece.length > 0 ? text.slice(piece[0]!.from, piece.at(-1)!.to) : "");

export interface TableText {
    /** The text up to the opening parenthesis. */
    head: string;
    definitions: string[];
    /** The text from the closing parenthesis. */
    tail: string;
}

export function tableText(text: string): TableText {
    const tokens = tokensOf(text);
    const open = tokens.findIndex((found) => found.text === "(");
    if (open < 0) {
        return { head: text, definitions: [], tail: "" };
    }
    const { pieces, end } = inParentheses(tokens, open);
    return {
        head: text.slice(0, tokens[open]!.to),
        definitions: pieces.map((piece) => textOf(text, piece)),
        tail: text.slice(tokens[end]?.from ?? text.length),
    };
}

/** The definitions of a table's columns and constraints. */
export const tableDefinitions = (text: string): string[] => tableText(text).definitions;

export interface TableClauses {
    /** Undefined for a constraint of the table. */
    column?: string;
    checks: { name: string; expression: string }[];
    /** The expression of a generated column. */
    expression?: string;
    collation?: string;
    isAutoincrement: boolean;
    /** Undefined if a foreign key isn't deferrable. */
    deferrable?: string;
    /** The action after `NOT NULL ON CONFLICT`. */
    missingConflict?: string;
    /** The action after `ON CONFLICT` of a key. */
    keyConflict?: string;
    /** The column, or the columns of a constraint, separated by commas. */
    keyColumns: string;
}

export function tableClauses(definition: string): TableClauses {
    const tokens = tokensOf(definition);
    const word = (at: number): string => tokens[at]?.text.toLowerCase() ?? "";
    const isConstraint = /^(?:constraint|primary|unique|check|foreign)$/.test(word(0));
    const clauses: TableClauses = { checks: [], isAutoincrement: false, keyColumns: "" };
    if (!isConstraint) {
        clauses.column = unquote(tokens[0]!.text);
        clauses.keyColumns = clauses.column;
    }
    let name = "";
    let isKey = isConstraint;
    for (let at = isConstraint ? 0 : 1; at < tokens.length; at++) {
        switch (word(at)) {
            case "constraint":
                name = unquote(tokens[++at]!.text);
                break;
            case "collate":
                clauses.collation = unquote(tokens[++at]!.text);
                break;
            case "autoincrement":
                clauses.isAutoincrement = true;
                break;
            case "unique":
            case "primary":
                isKey = true;
                break;
            case "null":
                isKey = false;
                break;
            case "conflict":
                clauses[isKey ? "keyConflict" : "missingConflict"] = word(++at);
                break;
            case "deferrable":
                if (word(at - 1) !== "not") {
                    clauses.deferrable = word(at + 2) === "deferred" ? "initially deferred" : "";
                }
                break;
            case "(": {
                const { pieces, end } = inParentheses(tokens, at);
                const inside = definition.slice(tokens[at]!.to, tokens[end]?.from).trim();
                if (word(at - 1) === "check") {
                    clauses.checks.push({ name, expression: inside });
                    name = "";
                } else if (word(at - 1) === "as") {
                    clauses.expression = inside;
                } else if (isConstraint && !clauses.keyColumns) {
                    clauses.keyColumns = pieces.map(([first]) => (first ? unquote(first.text) : "")).join();
                }
                at = end;
                break;
            }
            default:
        }
    }
    return clauses;
}

/** The columns and expressions of an index, and its condition. */
export function indexDefinition(text: string): { parts: string[]; condition?: string } {
    const tokens = tokensOf(text);
    const open = tokens.findIndex((found) => found.text === "(");
    const { pieces, end } = inParentheses(tokens, open);
    const parts = pieces.map((piece) => {
        let last = piece.length;
        if (/^(?:asc|desc)$/i.test(piece[last - 1]?.text ?? "")) {
            last--;
        }
        if (/^collate$/i.test(piece[last - 2]?.text ?? "")) {
            last -= 2;
        }
        return textOf(text, piece.slice(0, last));
    });
    const where = tokens[end + 1];
    return { parts, ...(where && /^where$/i.test(where.text) && { condition: text.slice(where.to).trim() }) };
}
