import type { CanonicalType } from "../../backend/cross-engine/canonicalType.ts";
import type { FileColumn } from "../../backend/data-import/importTypes.ts";
import type { FileKnown } from "../../backend/data-import/requests.ts";

/** What the user has said of one of the file's columns. */
export interface ColumnChoice {
    /** The column's name in the file; "" where it has none. */
    of?: string;
    /** The column of the table; null leaves it out. */
    into?: string | null;
    type?: CanonicalType;
    empty?: FileColumn["empty"];
    /** Whether the word that stands for NULL elsewhere does so here. */
    hasNullWord?: boolean;
}

/** An import before it runs: the file, the target, and what of the guesses the user has changed. */
export interface ImportState {
    /** Its path; "" until one is chosen. */
    file: string;
    connection?: string;
    database?: string;
    /** The usual one unless given. */
    schema?: string;
    /** One that is there already; the import makes a new one unless given. */
    table?: string;
    /** The new table's name, if it isn't the proposed one. */
    newName?: string;
    known: FileKnown;
    /** How "03/04/2026" is meant. */
    dayFirst?: boolean;
    /** By the number of the file's column. */
    columns: Record<number, ColumnChoice>;
    stopsAtBadRow?: boolean;
}

const textIn = (value: unknown): string | undefined => (typeof value === "string" ? value : undefined);
const objectIn = (value: unknown): object => (typeof value === "object" && value !== null ? value : {});

export function restoreImport(stored: unknown): ImportState {
    const { file, connection, database, schema, table, newName, known, dayFirst, columns, stopsAtBadRow } = objectIn(stored) as Record<
        keyof ImportState,
        unknown
    >;
    return {
        file: textIn(file) ?? "",
        connection: textIn(connection),
        database: textIn(database),
        schema: textIn(schema),
        table: textIn(table),
        newName: textIn(newName),
        known: objectIn(known),
        dayFirst: typeof dayFirst === "boolean" ? dayFirst : undefined,
        columns: objectIn(columns) as ImportState["columns"],
        stopsAtBadRow: stopsAtBadRow === true,
    };
}
