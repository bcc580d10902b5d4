import type { CanonicalType } from "../../backend/cross-engine/canonicalType.ts";
import type { FileColumn } from "../../backend/data-import/importTypes.ts";
import type { FileKnown } from "../../backend/data-import/requests.ts";

/** The user's settings for one of the file's columns. */
export interface ColumnChoice {
    /** The column's name in the file, or "" if it has none. */
    of?: string;
    /** The column of the table; null if the column isn't imported. */
    into?: string | null;
    type?: CanonicalType;
    empty?: FileColumn["empty"];
    /** Whether a word such as "NULL" means NULL in this column. */
    hasNullWord?: boolean;
}

/** An import before it starts: the file, the target, and the guesses that the user has changed. */
export interface ImportState {
    /** The path of the file, or "" until one is chosen. */
    file: string;
    connection?: string;
    database?: string;
    /** The default schema if missing. */
    schema?: string;
    /** An existing table. If missing, the import creates a new one. */
    table?: string;
    /** The name of the new table, if it isn't the proposed one. */
    newName?: string;
    known: FileKnown;
    /** Whether the day comes first in dates such as "03/04/2026". */
    dayFirst?: boolean;
    /** By the column's number in the file. */
    columns: Record<number, ColumnChoice>;
    stopsAtBadRow?: boolean;
    /** The last import of this file that added rows. After a restart, nothing else would tell that it took place. */
    last?: LastImport;
}

export interface LastImport {
    table: string;
    rows: number;
    /** In milliseconds since 1970. */
    at: number;
}

const textIn = (value: unknown): string | undefined => (typeof value === "string" ? value : undefined);
const objectIn = (value: unknown): object => (typeof value === "object" && value !== null ? value : {});

export function restoreImport(stored: unknown): ImportState {
    const { file, connection, database, schema, table, newName, known, dayFirst, columns, stopsAtBadRow, last } = objectIn(
        stored,
    ) as Record<keyof ImportState, unknown>;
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
        last: last as LastImport | undefined,
    };
}
