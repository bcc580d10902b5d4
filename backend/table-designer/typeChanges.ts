import type { EngineId } from "../../language/engines.ts";
import { nameInSql } from "../../language/sqlNames.ts";
import { counted } from "../counted.ts";
import type { DesignStep } from "./designTypes.ts";
import type { PlanServer } from "./planServer.ts";

interface Size {
    base: string;
    /** Empty if there is no limit. */
    sizes: number[];
}

function sizeOf(type: string): Size {
    const [, before = "", sizes = "", behind = ""] = /^([^(]*)(?:\(([\d, ]+)(?: byte| char)?\))?(.*)$/s.exec(type.toLowerCase()) ?? [];
    return { base: `${before.trim()}${behind && ` ${behind.trim()}`}`.trim(), sizes: sizes ? sizes.split(",").map(Number) : [] };
}

/** Types whose length only limits new values. */
const growing =
    /^(?:n?varchar2?|character varying|bit varying|varbit|varbinary|raw|timestamp|time|interval|datetime2|datetimeoffset|n?varchar)\b/;

/** The number of bytes that SQL Server uses for a number with this many digits. */
const decimalBytes = (digits = 18): number => [9, 19, 28, 38].findIndex((most) => digits <= most) * 4 + 5;

/** Whether all values fit the new type without being rewritten. */
export function keepsRows(engine: EngineId, from: string, to: string): boolean {
    const [old, wanted] = [sizeOf(from), sizeOf(to)];
    if (from === to) {
        return true;
    }
    if (
        engine === "pgsql"
        && /^(?:character varying|varchar|text)$/.test(wanted.base)
        && /^(?:character varying|varchar|text)$/.test(old.base)
    ) {
        return wanted.sizes.length === 0 || (old.sizes.length > 0 && wanted.sizes[0]! >= old.sizes[0]!);
    }
    if (engine === "oracle" && /^(?:integer|number)\b/.test(old.base) && wanted.base === "number" && wanted.sizes.length === 0) {
        return true;
    }
    if (old.base !== wanted.base) {
        // A longer list keeps the numbers of the old values.
        return engine === "mysql" && /^(?:enum|set)\(/i.test(from) && to.startsWith(`${from.slice(0, -1)},`);
    }
    if (engine === "mysql" && old.base === "varchar" && old.sizes[0]! <= 63 && wanted.sizes[0]! > 63) {
        // From 256 bytes on, the length of a text takes two bytes instead of one. A character can take up to four bytes.
        return false;
    }
    if (Object.hasOwn(integerBytes, old.base.split(" ")[0]!)) {
        // The number in parentheses is only a display width.
        return true;
    }
    if (/^(?:numeric|decimal|number)$/.test(old.base) && old.sizes.length > 0) {
        if (engine === "mysql" || (engine === "mssql" && decimalBytes(old.sizes[0]!) !== decimalBytes(wanted.sizes[0]!))) {
            return false;
        }
        const [digits = Infinity, scale = 0] = wanted.sizes;
        const [before = 0, scaleBefore = 0] = old.sizes;
        return engine === "oracle"
            ? digits === Infinity || (digits - scale >= before - scaleBefore && scale >= scaleBefore)
            : digits === Infinity || (digits >= before && scale === scaleBefore);
    }
    if (engine === "mysql" && old.base.startsWith("time")) {
        // With another number of digits, the server writes all rows again. Without a number, it keeps no fractions of a second.
        return (wanted.sizes[0] ?? 0) === (old.sizes[0] ?? 0);
    }
    return growing.test(old.base) && (wanted.sizes.length === 0 || (old.sizes.length > 0 && wanted.sizes[0]! >= old.sizes[0]!));
}

/** The sizes of the integer types, in bytes. */
const integerBytes: Record<string, number> = { tinyint: 1, smallint: 2, mediumint: 3, int: 4, integer: 4, bigint: 8 };

interface Misfit {
    /** Matches the values that can't be stored unchanged in the new type. */
    condition: string;
    /** Whether the server refuses these values instead of cutting them. */
    isRefused: boolean;
}

/** Conversions that keep everything, but give every value another meaning. */
const otherMeanings: Partial<Record<EngineId, readonly (readonly [from: RegExp, to: RegExp])[]>> = {
    mssql: [
        // The number 2024 becomes the day 2024 days after 1900-01-01, and a time gets that date.
        [/^(?:\w*int|bit|decimal|numeric|float|real|\w*money)\b/i, /^(?:small)?datetime$/i],
        [/^time\b/i, /^(?:small)?datetime/i],
        [/^(?:\w*int|bit|decimal|numeric|\w*money)\b/i, /^(?:var)?binary\b/i],
    ],
    mysql: [
        // A time gets today's date. The number 65 becomes the letter A in a text, but not in a varchar.
        [/^time\b/i, /^(?:date|timestamp)/i],
        [/^bit\b/i, /^\w*(?:text|blob)\b/i],
    ],
    pgsql: [[/^(?:small|big)?int(?:eger)?$/i, /^bytea$/i]],
};

const textTypes = /^(?:character|varchar|char|bpchar|n?varchar2?|n?char|(?:tiny|medium|long)?text|n?clob)\b/i;

/**
 * Types whose values may lose something when they become texts. SQL Server writes six digits of a float, two decimal places of an amount of
 * money, no seconds of a datetime, and * for an integer that is too long. It cuts bytes. MySQL writes six digits of a float.
 */
const writtenShort: Partial<Record<EngineId, RegExp>> = {
    mssql: /^(?:float|real|(?:small)?(?:money|datetime)|(?:big|small|tiny)?int|(?:var)?binary)\b/i,
    mysql: /^float\b/i,
};

/** Matches texts that are too long. Trailing spaces are cut silently, so they don't count. */
const isLonger: Partial<Record<EngineId, (column: string, length: number, type: string) => string>> = {
    pgsql: (column, length) => `length(rtrim(${column}::text)) > ${length}`,
    mysql: (column, length) => `CHAR_LENGTH(RTRIM(${column})) > ${length}`,
    mssql: (column, length) => `LEN(CONVERT(nvarchar(max), ${column})) > ${length}`,
    oracle: (column, length, type) => `${/ byte\)$/i.test(type) ? "LENGTHB" : "LENGTH"}(${column}) > ${length}`,
};

/** The most bytes that a binary type of MySQL can store. Undefined for other types. */
function mostBytes(type: string): number | undefined {
    const { base, sizes } = sizeOf(type);
    const ofBlobs: Record<string, number> = { tinyblob: 1, blob: 2, mediumblob: 3, longblob: 4 };
    return base in ofBlobs ? 256 ** ofBlobs[base]! - 1 : /^(?:var)?binary$/.test(base) ? sizes[0] : undefined;
}

/** The values that an ENUM or a SET allows, as they are written in the type. */
const listedIn = (type: string): string[] => type.match(/'(?:[^']|'')*'/g) ?? [];

function mysqlMisfit(column: string, from: string, to: string): Misfit | "all fit" | undefined {
    const [list] = /^(?:enum|set)(?=\()/i.exec(to) ?? [];
    if (list !== undefined && from.toLowerCase().startsWith(`${list.toLowerCase()}(`)) {
        const gone = listedIn(from).filter((value) => !listedIn(to).includes(value));
        const isSet = list.toLowerCase() === "set";
        const has = isSet ? gone.map((value) => `FIND_IN_SET(${value}, ${column}) > 0`).join(" OR ") : `${column} IN (${gone.join(", ")})`;
        return gone.length === 0 ? "all fit" : { condition: has, isRefused: true };
    }
    const { base, sizes } = sizeOf(to);
    if (writtenShort.mysql!.test(from) && /char|text|blob|binary/.test(base)) {
        const written = `CAST(${column} AS CHAR${sizes.length > 0 ? `(${sizes[0]})` : ""})`;
        return { condition: `CAST(${written} AS FLOAT) <> ${column}`, isRefused: false };
    }
    const most = base === "binary" ? undefined : mostBytes(to);
    if (most !== undefined) {
        return (mostBytes(from) ?? Infinity) <= most ? "all fit" : { condition: `LENGTH(${column}) > ${most}`, isRefused: true };
    }
    if (base === "double" && sizes.length === 0 && /^(?:(?:tiny|small|medium)?int|float)\b/i.test(from)) {
        return "all fit";
    }
    const [first = 0, second = 0] = sizes;
    const [kind = "", unsigned] = base.split(" ");
    const isNumber = /int|decimal|numeric|float|double|bit|year/.test(sizeOf(from).base);
    const isTime = /date|time/.test(sizeOf(from).base);
    if (isNumber && kind in integerBytes) {
        const bits = BigInt(integerBytes[kind]! * 8);
        const [least, most] = unsigned === "unsigned" ? [0n, 2n ** bits - 1n] : [-(2n ** (bits - 1n)), 2n ** (bits - 1n) - 1n];
        return { condition: `ROUND(${column}) <> ${column} OR ${column} < ${least} OR ${column} > ${most}`, isRefused: false };
    }
    if (isNumber && /^(?:decimal|numeric)$/.test(kind)) {
        return { condition: `CAST(${column} AS DECIMAL(${first || 10}, ${second})) <> ${column}`, isRefused: false };
    }
    if (isTime && /^(?:date|datetime|time|timestamp)$/.test(kind)) {
        // CAST doesn't support timestamp, but datetime has the same precision.
        const cast = `${kind === "timestamp" ? "datetime" : kind}${first ? `(${first})` : ""}`;
        // Without strict mode, the server replaces other moments with zeros. In a timestamp, zeros may already be there.
        const isOutside =
            kind === "timestamp" && !/^timestamp/i.test(from)
                ? ` OR ${column} < '1970-01-01 00:00:01' OR ${column} > '2038-01-19 03:14:07'`
                : "";
        return { condition: `CAST(${column} AS ${cast}) <> ${column}${isOutside}`, isRefused: false };
    }
    return undefined;
}

/** Returns a value as a text for comparison. 1.50 is the same number as 1.5, but 007 may be a code, which isn't the same as 7. */
const pgsqlText = (value: string, to: string): string =>
    /^(?:numeric|dec(?:imal)?|real|double precision|float[48]?)\b/i.test(to)
        ? String.raw`regexp_replace(${value}::text, '\.0*$|(\.\d*[1-9])0+$', '\1')`
        : `${value}::text`;

/** Whether a SQLite column stores texts as numbers where it can. Most types do that, even STRING and JSON. */
export const storesNumbers = (type: string): boolean => /int/i.test(type) || !/^$|char|clob|text|blob/i.test(type);

/** Returns "all fit" if no value can be affected, and undefined if only the server knows. */
function misfitOf(engine: EngineId, column: string, from: string, to: string): Misfit | "all fit" | undefined {
    if (engine === "sqlite") {
        // In a numeric column, texts that are numbers become numbers, so "007" becomes 7, but "2024-02-29" stays. The comparison with a
        // number converts texts in the same way.
        const number = `CAST(${column} AS NUMERIC)`;
        const changes = `typeof(${column}) = 'text' AND ${column} = ${number} AND CAST(${number} AS TEXT) <> ${column}`;
        // A floating-point number only has 15 exact digits.
        const rounds = `CAST(${number} AS INTEGER) <> CAST(CAST(${column} AS REAL) AS INTEGER)`;
        const condition = /real|floa|doub/i.test(to) && !/int/i.test(to) ? `${changes} OR ${rounds}` : changes;
        return storesNumbers(to) ? { condition, isRefused: false } : "all fit";
    }
    if (otherMeanings[engine]?.some(([old, wanted]) => old.test(from) && wanted.test(to))) {
        return { condition: `${column} IS NOT NULL`, isRefused: false };
    }
    if (engine === "mssql" && /^n(?:(?:var)?char|text)\b/i.test(from) && /^(?:var)?char\b/i.test(to)) {
        // Letters that the code page doesn't have become question marks.
        const [kept, own] = [`CONVERT(${to}, ${column})`, column].map(
            (value) => `CONVERT(nvarchar(max), ${value}) COLLATE Latin1_General_BIN2`,
        );
        return { condition: `${kept} <> ${own}`, isRefused: false };
    }
    // Oracle only converts texts, and not between its two character sets.
    const isConverted = engine !== "oracle" || (textTypes.test(from) && /^n/i.test(from) === /^n/i.test(to));
    if (textTypes.test(to) && isConverted && !writtenShort[engine]?.test(from)) {
        const [length = /^(?:n?char|character)$/i.test(to) ? 1 : undefined] = sizeOf(to).sizes;
        return length === undefined ? "all fit" : { condition: isLonger[engine]!(column, length, to), isRefused: true };
    }
    switch (engine) {
        case "mysql":
            return mysqlMisfit(column, from, to);
        case "pgsql":
            return {
                condition: `${pgsqlText(`(${column}::${to}::${from})`, to)} IS DISTINCT FROM ${pgsqlText(column, to)}`,
                isRefused: false,
            };
        case "mssql": {
            const back = `TRY_CAST(TRY_CAST(${column} AS ${to}) AS ${from})`;
            return { condition: `${column} IS NOT NULL AND (${back} IS NULL OR ${back} <> ${column})`, isRefused: false };
        }
        case "oracle":
            // Other types can be changed only while the column is empty.
            return /^date$/i.test(from) && /^timestamp/i.test(to) ? "all fit" : { condition: `${column} IS NOT NULL`, isRefused: true };
    }
}

/** Reports what happens to a column's values when its type changes. */
export async function typeChangeLoss(
    engine: EngineId,
    path: string,
    column: string,
    from: string,
    to: string,
    count: PlanServer["count"],
): Promise<Pick<DesignStep, "loses" | "fails">> {
    const name = nameInSql(engine, column);
    const misfit = misfitOf(engine, name, from, to);
    if (misfit === "all fit") {
        return {};
    }
    const countWhere = (condition: string): Promise<number | undefined> => count(`SELECT COUNT(*) FROM ${path} WHERE ${condition}`);
    // Some types can't be converted back, or can't be compared.
    const found = misfit && (await countWhere(misfit.condition).catch(() => undefined));
    if (misfit && found !== undefined) {
        const values = `${counted(found, "value")} of ${column}`;
        if (found === 0) {
            return {};
        }
        return misfit.isRefused
            ? { fails: `${values} ${found === 1 ? "doesn't" : "don't"} fit into ${to}.` }
            : { loses: `${values} would change when converted to ${to}.` };
    }
    if (engine === "pgsql") {
        try {
            // Where the server has no conversion, the save converts the values by way of text.
            await countWhere(`${name}::${to} IS NULL`).catch(() => countWhere(`${name}::text::${to} IS NULL`));
        } catch (error) {
            return { fails: `Some values of ${column} can't be converted to ${to}: ${(error as Error).message}.` };
        }
    }
    return { loses: `Values of ${column} that don't fit into ${to} are cut or refused.` };
}
