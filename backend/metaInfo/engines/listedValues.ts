/** A string, optionally with a character set before it, or a number. */
const value = /\s*(?:_\w+\s*)?(?:N?'((?:[^']|'')*)'|(-?\d+(?:\.\d+)?))\s*(,|$)/iy;

/** The values of `'a', 'it''s', 3`. Undefined if the list contains anything else. */
export function listedValues(list: string): string[] | undefined {
    const values: string[] = [];
    value.lastIndex = 0;
    while (value.lastIndex < list.length) {
        const found = value.exec(list);
        if (!found) {
            return undefined;
        }
        values.push(found[1]?.replaceAll("''", "'") ?? found[2]!);
    }
    return values.length > 0 ? values : undefined;
}

const condition = /^[\s(]*(?:"((?:[^"]|"")+)"|`((?:[^`]|``)+)`|\[([^\]]+)\]|([\p{L}\p{N}_$#]+))[\s)]*\bin\s*\(([^]*?)\)[\s)]*$/iu;

/** The values of `name in ('a', 'b')`, if that is the complete condition and it is about this column. */
export function valuesOfInList(check: string, name: string): string[] | undefined {
    const [, quoted, ticked, bracketed, plain, list = ""] = condition.exec(check) ?? [];
    const column = quoted?.replaceAll('""', '"') ?? ticked?.replaceAll("``", "`") ?? bracketed ?? plain;
    return column?.toLowerCase() === name.toLowerCase() ? listedValues(list) : undefined;
}

/** The values from the first constraint that lists them. */
export const valuesOfChecks = (checks: readonly string[], name: string): string[] | undefined =>
    checks.map((check) => valuesOfInList(check, name)).find((values) => values !== undefined);
