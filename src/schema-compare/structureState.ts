/*
 * Describes what a comparison tab is set to compare and rebuilds it from stored data of unknown
 * shape. A side that doesn't fit is dropped, so a damaged state gives a tab whose sides are still
 * to be chosen, not an error.
 */
import { normalizeCompareOptions, type SchemaCompareOptions } from "../../backend/schema-compare/compareOptions.ts";
import type { SchemaPlace } from "../../backend/schema-compare/compareTypes.ts";
import type { ComparePlace } from "../../backend/data-compare/compareTypes.ts";

export interface StructureState {
    /** The database to change until it is like the source. */
    target?: ComparePlace;
    /**
     * Can be a saved snapshot as well as a database, unlike the target, on which scripts run.
     */
    source?: SchemaPlace;
    options: SchemaCompareOptions;
}

/** The sides and options of a comparison. */
export type ComparedStructures = Required<StructureState>;

const isRecord = (value: unknown): value is Record<string, unknown> => typeof value === "object" && value !== null;

/**
 * The connection decides. Without a string for it there is no place, while a database of another
 * type is merely dropped: { connection: "a", database: 5 } becomes { connection: "a" }.
 */
function readPlace(stored: unknown): ComparePlace | undefined {
    const { connection, database } = isRecord(stored) ? stored : {};
    return typeof connection === "string" ? { connection, ...(typeof database === "string" && { database }) } : undefined;
}

export function restoreStructureState(stored: unknown): StructureState {
    const { target, source, options } = isRecord(stored) ? stored : {};
    const own = readPlace(target);
    const snapshot = isRecord(source) ? source["snapshot"] : undefined;
    // If both a snapshot and a connection are stored, the snapshot wins.
    const other = typeof snapshot === "string" ? { snapshot } : readPlace(source);
    return {
        ...(own && { target: own }),
        ...(other && { source: other }),
        options: normalizeCompareOptions(isRecord(options) ? options : {}),
    };
}

export const isReady = ({ target, source }: StructureState): boolean => target !== undefined && source !== undefined;
