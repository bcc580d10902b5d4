/*
 * Finds a column's values in its CHECK constraints alone, whatever its declared type.
 */
import type { EnumValueExtractor } from "./enumValueExtractor.ts";
import { valuesOfChecks } from "./listedValues.ts";

export const sqliteEnumExtractor: EnumValueExtractor = {
    engine: "sqlite",
    enumValues: ({ name, checks }) => valuesOfChecks(checks, name),
};
