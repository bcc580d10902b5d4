import { quoteIdentifier } from "../identifierQuoting.ts";

export const qualifiedBlueprintName = (schema: string | undefined, name: string): string =>
    (schema ? `${quoteIdentifier(schema)}.` : "") + quoteIdentifier(name);
