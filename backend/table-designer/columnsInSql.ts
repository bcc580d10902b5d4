// Finds the columns in an expression. The window uses these functions too.
import type { EngineId } from "../../language/engines.ts";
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

const comments = String.raw`--[^\n]*|\/\*[^]*?\*\/`;
const texts = String.raw`\be'(?:[^'\\]|\\.|'')*'|'(?:[^']|'')*'`;
/** Bits and bytes are written as b'01' and x'00FF'. */
const mysqlTexts = String.raw`(?:\b(?:[bnx]|_\w+))?'(?:[^'\\]|\\.|'')*'|"(?:[^"\\]|\\.|"")*"`;
/** Types. Some of them are also common names for columns. */
const types = String.raw`::\s*(?:(?:character|bit) varying|double precision|time(?:stamp)?(?:\(\d\))? with(?:out)? time zone|[\w".]+)(?:\(\d+(?:, *\d+)?\))?|\bas\s+\w+(?:\(\d+(?:, *\d+)?\))?|\bconvert\(\[?\w+\]?`;
/** Other words that aren't columns: units of time, collations and sequences. */
const others = String.raw`\bextract\s*\(\s*\w+\s+from\b|\binterval\s+'[^']*'\s+\w+|\bcollate\s+\S+|\b(?:next|last)val\s*\([^)]*\)`;
const names = String.raw`"(?<double>(?:[^"]|"")+)"|${"`(?<back>(?:[^`]|``)+)`"}|(?<![\w\])])\[(?<bracket>(?:[^\]]|\]\])+)\]|(?<plain>[\p{L}_\0][\p{L}\p{N}_$#@]*)`;

const patternWith = (...own: string[]): RegExp => new RegExp([comments, ...own, types, others, names].join("|"), "giu");

const usual = patternWith(texts);
/** The first argument of these functions is a unit of time. */
const patterns: Partial<Record<EngineId, RegExp>> = {
    mssql: patternWith(texts, String.raw`\bdate(?:part|name|add|diff|diff_big|trunc|_bucket)\s*\(\s*\w+\s*,`),
    mysql: patternWith(mysqlTexts, String.raw`\btimestamp(?:add|diff)\s*\(\s*\w+\s*,`),
};

/** Finds names that may be columns. Names of functions and tables don't count, nor do fields of a value. */
function namesIn(engine: EngineId, expression: string): FoundName[] {
    return [...expression.matchAll(patterns[engine] ?? usual)].flatMap((found): FoundName[] => {
        const { double, back, bracket, plain } = found.groups!;
        const [from, to] = [found.index, found.index + found[0].length];
        const name = double?.replaceAll('""', '"') ?? back?.replaceAll("``", "`") ?? bracket?.replaceAll("]]", "]") ?? plain;
        const isOther = name === undefined || /^\s*[(.]/.test(expression.slice(to, to + 20)) || expression.slice(0, from).endsWith(").");
        return isOther ? [] : [{ from, to, name, isQuoted: plain === undefined }];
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

/** Replaces names in an expression. Those for which `write` returns undefined stay. */
function rewritten(expression: string, names: readonly FoundName[], write: (name: FoundName) => string | undefined): string {
    let made = "";
    let end = 0;
    for (const name of names) {
        const other = write(name);
        if (other !== undefined) {
            made += expression.slice(end, name.from) + other;
            end = name.to;
        }
    }
    return made + expression.slice(end);
}

/** These servers quote all columns, and other words may look like columns. */
const quotesColumns = (engine: EngineId, names: readonly FoundName[]): boolean =>
    (engine === "mysql" || engine === "mssql") && names.some(({ isQuoted }) => isQuoted);

/** Users may quote only some of the columns. Returns the expression as such a server would write it. */
export function withQuotedColumns(engine: EngineId, expression: string, columns: readonly string[]): string {
    const found = namesIn(engine, expression);
    return quotesColumns(engine, found)
        ? rewritten(expression, found, (name) =>
              columns.some((column) => !name.isQuoted && means(engine, name, column)) ? quotedName(engine, name.name) : undefined,
          )
        : expression;
}

/** Returns the expression with the new names of its columns. */
export function renamedIn(engine: EngineId, expression: string, renames: Renames): string {
    if (renames.size === 0) {
        return expression;
    }
    const found = namesIn(engine, expression);
    const isServers = quotesColumns(engine, found);
    return rewritten(expression, found, (name) => {
        const isWord = isServers && !name.isQuoted && !name.name.startsWith(idSign);
        const [, to] = isWord ? [] : ([...renames].find(([from]) => means(engine, name, from)) ?? []);
        if (to === undefined || means(engine, name, to)) {
            return undefined;
        }
        // Only in PostgreSQL does the name alone decide whether it needs quotes.
        const isBare = !name.isQuoted || engine === "pgsql";
        return /^\0\w+$/.test(to) ? to : (isBare ? nameInSql : quotedName)(engine, to);
    });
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
