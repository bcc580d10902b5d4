// Finds the columns in an expression. The window uses these functions too.
import type { EngineId } from "../../language/engines.ts";
import { wordsIn, type Word } from "../../language/reader/index.ts";
import { nameInSql, quotedName } from "../../language/sqlNames.ts";
import type { Check, Column, ForeignKey, Index, Options } from "../metaInfo/schemaModel.ts";

/** In a draft, new columns are referred to by ids, which begin with this character. No database allows it in a name. */
export const idSign = "\0";

/** The name of a dropped column in a design where another column has taken its name, so that the two can't be confused. */
export const droppedName = (column: string): string => `${column} (dropped)`;

interface FoundName {
    from: number;
    to: number;
    name: string;
    isQuoted: boolean;
}

/** Without quotes, these are never columns. */
const keywords = new Set("AND AS BETWEEN CASE ELSE END FROM IN IS LIKE NOT NULL OR THEN WHEN".split(" "));
/** A type or a collation follows. */
const beforeOthers = new Set(["AS", "COLLATE"]);
const phrases = new Set(["DOUBLE PRECISION", "TIME ZONE"]);
const valueWords = /^(?:[BNX]|DATE|TIME|TIMESTAMP|_\w+)$/;
/**
 * These form a value with the string after them, as in `date '2026-01-02'`. After other names, a string is an alias: `select name 'Name'`.
 * PostgreSQL and Oracle have no such aliases.
 */
const beforeText: Partial<Record<EngineId, RegExp>> = { mysql: valueWords, sqlite: valueWords, pgsql: /./, oracle: /./ };

/** Functions whose first argument is a unit of time, a type or a sequence. */
const usual = /^(?:EXTRACT|GET_FORMAT|(?:NEXT|LAST)VAL|TIMESTAMP(?:ADD|DIFF))$/;
const special: Partial<Record<EngineId, RegExp>> = {
    mssql: /^(?:DATE(?:PART|NAME|ADD|DIFF|DIFF_BIG|TRUNC|_BUCKET)|(?:TRY_)?CONVERT)$/,
};

/** Whether a word may be a unit of time, as in `interval 1 day`. On other servers, a column can follow a number, as in `select top 10 day`. */
const isUnit = (engine: EngineId, before: Word | undefined): boolean =>
    before?.kind === "string"
    || ((engine === "mysql" || engine === "oracle") && before !== undefined && (before.kind === "name" || /^[\d)]/.test(before.key)));

/** Whether a name may be a column. Names of functions and tables don't count, nor do fields of a value. */
function isColumn(engine: EngineId, words: readonly Word[], at: number): boolean {
    const { kind, key } = words[at]!;
    const next = words[at + 1];
    let first = at;
    while (words[first - 1]?.key === ".") {
        first -= 2;
    }
    const before = words[first - 1];
    const isOther =
        next?.key === "("
        || next?.key === "."
        || words[first]?.key === ")"
        || (before !== undefined && beforeOthers.has(before.key))
        // The type of a JSON value. On other servers, changed rows return columns.
        || (engine === "mysql" && before?.key === "RETURNING")
        || (before?.key === ":" && words[first - 2]?.key === ":")
        || (before?.key === "(" && (special[engine] ?? usual).test(words[first - 2]?.key ?? ""));
    const isWord =
        kind === "word"
        && (keywords.has(key)
            || (next?.kind === "string" && beforeText[engine]?.test(key))
            || phrases.has(`${before?.key} ${key}`)
            || phrases.has(`${key} ${next?.key}`)
            || isUnit(engine, before));
    return !isOther && !isWord;
}

function withoutQuotes(name: string): string {
    const close = name.at(-1)!;
    return name.slice(1, -1).replaceAll(close + close, close);
}

/** Finds names that may be columns. */
function namesIn(engine: EngineId, expression: string): FoundName[] {
    const words = wordsIn(expression, engine);
    return words.flatMap((word, at): FoundName[] => {
        const { kind, key, start, end } = word;
        const text = expression.slice(start, end);
        if (words[at - 1]?.key === idSign) {
            return [{ from: start - 1, to: end, name: idSign + text, isQuoted: false }];
        }
        const isName = kind === "name" || (kind === "word" && /^[\p{L}_]/u.test(key));
        return isName && isColumn(engine, words, at)
            ? [{ from: start, to: end, name: kind === "name" ? withoutQuotes(text) : text, isQuoted: kind === "name" }]
            : [];
    });
}

/** Whether the server reads a name in an expression as this column. */
function means(engine: EngineId, { name, isQuoted }: FoundName, column: string): boolean {
    if (name.startsWith(idSign)) {
        return name === column;
    }
    if (engine === "pgsql") {
        return (isQuoted ? name : name.toLowerCase()) === column;
    }
    if (engine === "oracle") {
        return (isQuoted ? name : name.toUpperCase()) === column;
    }
    return name.toLowerCase() === column.toLowerCase();
}

/** Whether an expression uses a column. */
export const mentions = (engine: EngineId, expression: string, column: string): boolean =>
    namesIn(engine, expression).some((name) => means(engine, name, column));

/** The new names of columns, by their old names. */
export type Renames = ReadonlyMap<string, string>;

/** Returns the expression with the new names of its columns. */
export function renamedIn(engine: EngineId, expression: string, renames: Renames): string {
    if (renames.size === 0) {
        return expression;
    }
    let written = "";
    let end = 0;
    for (const name of namesIn(engine, expression)) {
        const [, to] = [...renames].find(([from]) => means(engine, name, from)) ?? [];
        if (to !== undefined && !means(engine, name, to)) {
            // Only in PostgreSQL does the name alone decide whether it needs quotes.
            const isBare = !name.isQuoted || engine === "pgsql";
            written += expression.slice(end, name.from) + (/^\0\w+$/.test(to) ? to : (isBare ? nameInSql : quotedName)(engine, to));
            end = name.to;
        }
    }
    return written + expression.slice(end);
}

/**
 * Returns functions that convert the parts of a table to the new names of its columns. A foreign key from the table to itself names its
 * columns twice.
 */
export const renamedParts = (engine: EngineId, renames: Renames) => {
    const name = (column: string): string => renames.get(column) ?? column;
    const inSql = (expression: string): string => renamedIn(engine, expression, renames);
    /** Converts the options that contain an expression. */
    const options = <Part extends { options: Options }>(part: Part, words: readonly string[]): Part => {
        const found = words.filter((word) => word in part.options);
        return found.length === 0
            ? part
            : { ...part, options: { ...part.options, ...Object.fromEntries(found.map((word) => [word, inSql(part.options[word]!)])) } };
    };
    return {
        column<Own extends Column>(column: Own): Own {
            const { value } = column;
            // In other engines, a default can't use columns.
            const speaks = value.from === "expression" || (value.from === "default" && engine === "mysql");
            return options(speaks ? { ...column, value: { ...value, expression: inSql(value.expression) } } : column, ["check"]);
        },
        index: (index: Index): Index => ({
            ...options(index, ["where", "definition"]),
            parts: index.parts.map((part) => ({ ...part, column: part.isExpression ? inSql(part.column) : name(part.column) })),
        }),
        foreignKey: (key: ForeignKey, isOwn: boolean): ForeignKey => ({
            ...options(key, ["set columns"]),
            columns: key.columns.map(name),
            targetColumns: isOwn ? key.targetColumns.map(name) : key.targetColumns,
        }),
        check: (check: Check): Check => ({ ...check, expression: inSql(check.expression) }),
    };
};
