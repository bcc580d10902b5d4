import type { EngineId } from "../../../language/engines.ts";

export interface EnumColumn {
    name: string;
    /** The type as the catalog writes it. It may list the values itself: "enum('a','b')". */
    type?: string;
    /** The values of the column's type, if that is a named enumeration. */
    typeValues?: readonly string[];
    /** The conditions of the column's CHECK constraints, as the catalog writes them. */
    checks: readonly string[];
}

export interface EnumValueExtractor {
    engine: EngineId;
    /** The allowed values of the column, or undefined if its definition doesn't list them. */
    enumValues: (column: EnumColumn) => string[] | undefined;
}
