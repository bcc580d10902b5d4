export interface DottedObjectName {
    database: string | undefined;
    schema: string | undefined;
    /** The object's own name; empty if the text has none. */
    name: string;
    /** The original text. */
    raw: string;
    /** Whether any part was written in double quotes, so that the server keeps its letter case. */
    quoted: boolean;
    foldedName: string;
    foldedSchema: string | undefined;
    foldedDatabase: string | undefined;
}

/** Splits at the dots outside double quotes. An unclosed quote goes on to the end. */
export const splitNameParts = (text: string): string[] => (text.match(/(?:"[^"]*"?|[^."])+/g) ?? []).map((part) => part.trim());

const clean = (part: string): string => (/^".*"$/s.test(part) ? part.slice(1, -1) : part).trim();

/** Parses an object's name as users write it: `name`, `schema.name` or `database.schema.name`. */
export function splitDottedObjectName(text: string): DottedObjectName {
    const parts = splitNameParts(text);
    const [name = "", schema, database] = parts
        .map(clean)
        .filter((part) => part !== "")
        .toReversed();
    return {
        database,
        schema,
        name,
        raw: text,
        quoted: parts.some((part) => part.startsWith('"')),
        foldedName: name.toLowerCase(),
        foldedSchema: schema?.toLowerCase(),
        foldedDatabase: database?.toLowerCase(),
    };
}
