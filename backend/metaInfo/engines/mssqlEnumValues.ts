import type { EngineId } from "../../../language/engines.ts";
import type { EnumValueExtractor } from "./enumValueExtractor.ts";

/** One comparison of `([Status]=N'open' OR [Status]=(2))`. The catalog also stores IN lists in this form. */
const comparison = /\s*\(*\[((?:[^\]]|\]\])*)\]\s*=\s*\(*(?:N?'((?:[^']|'')*)'|(-?\d+(?:\.\d+)?))\)*\s*(?:OR\b|$)/iy;

function listedValues(condition: string, columnName: string): string[] | undefined {
    const values: string[] = [];
    comparison.lastIndex = 0;
    while (comparison.lastIndex < condition.length) {
        const [, column, text, number] = comparison.exec(condition) ?? [];
        if (column?.replaceAll("]]", "]").toLowerCase() !== columnName.toLowerCase()) {
            return undefined;
        }
        values.push(text?.replaceAll("''", "'") ?? number ?? "");
    }
    return values.length > 0 ? values : undefined;
}

/** SQL Server has no enumerated types, so this reads CHECK constraints that compare the column with each value. */
export const createMssqlEnumExtractor = (engine: EngineId): EnumValueExtractor => ({
    engine,
    enumValues: ({ name, checks }) => checks.map((condition) => listedValues(condition, name)).find((values) => values !== undefined),
});

export const mssqlEnumExtractor = createMssqlEnumExtractor("mssql");
