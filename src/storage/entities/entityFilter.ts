import { readValue, valueIn, type EntityType, type EntityValue } from "../../../backend/azure-storage/tables/entityValues.ts";
import { parsePattern, type Pattern } from "../../pieces/parsePattern.ts";

export const ENTITY_FILTER_HINT = "The value (for texts, its beginning), or = ≠ < ≤ > ≥ and a value";

type Comparison = NonNullable<Pattern["comparison"]>;

const words: Record<Comparison, string> = { "=": "eq", "<>": "ne", "<": "lt", ">": "gt", "<=": "le", ">=": "ge" };

const quoted = (text: string): string => `'${text.replaceAll("'", "''")}'`;

const literals: Record<EntityType, (text: string) => string> = {
    String: quoted,
    Int32: (text) => text,
    Int64: (text) => `${text}L`,
    Double: (text) => text,
    DateTime: (text) => `datetime'${text}'`,
    Guid: (text) => `guid'${text}'`,
    Binary: (text) => `X'${text}'`,
    Boolean: (text) => text,
};

const literal = ({ type, text }: EntityValue): string => literals[type](text);

/** Returns the first text that sorts after all texts with this prefix. */
function behindAll(text: string): string {
    const letters = [...text];
    const last = letters.pop()!.codePointAt(0)!;
    // Surrogates aren't valid characters by themselves, so they are skipped.
    return letters.join("") + String.fromCodePoint(last === 0xd7ff ? 0xe000 : Math.min(last + 1, 0x10ffff));
}

/** The length of the period that a typed time stands for, depending on its precision (ms). */
function lengthOfTime(typed: string): number {
    const [, clock = "", fraction] = /^\S{10}(?:[T ]([\d:]+)(\.\d+)?)?/i.exec(typed.trim()) ?? [];
    return fraction ? 0 : ({ 0: 86_400_000, 5: 60_000, 8: 1000 }[clock.length] ?? 0);
}

/** "2026-12-30" means the entire day, so later times start with the next one. */
function timeCondition(name: string, comparison: Comparison, from: string, to: string): string {
    const [start, end] = [`datetime'${from}'`, `datetime'${to}'`];
    const conditions: Record<Comparison, string> = {
        "=": `${name} ge ${start} and ${name} lt ${end}`,
        "<>": `(${name} lt ${start} or ${name} ge ${end})`,
        "<": `${name} lt ${start}`,
        "<=": `${name} lt ${end}`,
        ">": `${name} ge ${end}`,
        ">=": `${name} ge ${start}`,
    };
    return conditions[comparison];
}

/** Converts the text typed above a column to a filter in the service's syntax. Throws an error if the text is invalid. */
export function entityFilter({ name, type }: { name: string; type: EntityType }, typed: string): string {
    const pattern = parsePattern(typed);
    if (!pattern) {
        return "";
    }
    const { comparison, value: text, isQuoted } = pattern;
    if (/^(?:null|missing)$/i.test(text) && !isQuoted) {
        throw new Error(`The service can't look for missing values. Put ${text} in quotation marks to look for the word.`);
    }
    const value = valueIn(text, type);
    if (!value) {
        throw new Error(`${name} has values of the type ${type}, and "${text}" isn't one. For another type, add its name: ${text} String`);
    }
    if (value.type === "String" && comparison === undefined && value.text !== "") {
        return `${name} ge ${quoted(value.text)} and ${name} lt ${quoted(behindAll(value.text))}`;
    }
    const length = value.type === "DateTime" ? lengthOfTime(text) : 0;
    if (length > 0) {
        const end = readValue("DateTime", new Date(Date.parse(value.text) + length).toISOString())!;
        return timeCondition(name, comparison ?? "=", value.text, end.text);
    }
    return `${name} ${words[comparison ?? "="]} ${literal(value)}`;
}
