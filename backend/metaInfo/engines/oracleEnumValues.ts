/*
 * Takes a column's values solely from its CHECK constraints, ignoring its type.
 */
import type { EnumValueExtractor } from "./enumValueExtractor.ts";
import { valuesOfChecks } from "./listedValues.ts";

export const oracleEnumExtractor: EnumValueExtractor = {
    engine: "oracle",
    enumValues: ({ name, checks }) => valuesOfChecks(checks, name),
};
