import type { EnumValueExtractor } from "./enumValueExtractor.ts";
import { listedValues, valuesOfChecks } from "./listedValues.ts";

/** The members of a SET are included, since each is a value by itself. */
const listingType = /^(?:enum|set)\(([^]*)\)/i;

export const mysqlEnumExtractor: EnumValueExtractor = {
    engine: "mysql",
    enumValues({ name, type = "", checks }) {
        const [, list] = listingType.exec(type) ?? [];
        // MySQL's catalog escapes the quotes in a condition with backslashes.
        return list === undefined
            ? valuesOfChecks(
                  checks.map((check) => check.replaceAll(String.raw`\'`, "'")),
                  name,
              )
            : listedValues(list);
    },
};
