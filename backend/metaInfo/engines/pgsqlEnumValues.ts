import type { EnumValueExtractor } from "./enumValueExtractor.ts";
import { listedValues } from "./listedValues.ts";

/** PostgreSQL's form of `state in ('a', 'b')`: `((state)::text = ANY ((ARRAY['a'::character varying, ...])::text[]))`. */
const condition = /^\(*(?:"((?:[^"]|"")+)"|([\p{L}\p{N}_$]+))\)*(?:::[\w ]+)?\s*=\s*ANY\s*\(+ARRAY\[([^]*?)\]\)*(?:::[\w ]+\[\])?\)*$/iu;
/** Matches the cast after a string or a number in parentheses. */
const cast = /('(?:[^']|'')*'|\(?-?\d[\d.]*\)?)::[a-z ]+(?:\(\d+\))?/gi;

function valuesOfArray(check: string, name: string): string[] | undefined {
    const [, quoted, plain, list = ""] = condition.exec(check) ?? [];
    const isMeant = (quoted?.replaceAll('""', '"') ?? plain) === name;
    return isMeant ? listedValues(list.replaceAll(cast, "$1").replaceAll(/\((-?[\d.]+)\)/g, "$1")) : undefined;
}

export const pgsqlEnumExtractor: EnumValueExtractor = {
    engine: "pgsql",
    enumValues: ({ name, typeValues, checks }) =>
        typeValues ? [...typeValues] : checks.map((check) => valuesOfArray(check, name)).find((values) => values !== undefined),
};
