export interface DottedObjectName {
    database: string | undefined;
    schema: string | undefined;
    /** The object's own name; empty when the text holds none. */
    name: string;
    /** The text as it was given. */
    raw: string;
    /** Whether any part was written in double quotes, and so keeps its letter case on the server. */
    quoted: boolean;
    foldedName: string;
    foldedSchema: string | undefined;
    foldedDatabase: string | undefined;
}

/** Cuts at the dots outside double quotes. A quote that nobody closes reaches to the end. */
export const splitNameParts = (text: string): string[] => (text.match(/(?:"[^"]*"?|[^."])+/g) ?? []).map((part) => part.trim());

const clean = (part: string): string => (/^".*"$/s.test(part) ? part.slice(1, -1) : part).trim();

/** Reads an object's name as a user writes it: `name`, `schema.name` or `database.schema.name`. */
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
