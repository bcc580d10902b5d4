import type { EngineId } from "../../../language/engines.ts";

export interface EnumColumn {
    name: string;
    /** As the catalog writes it, with the values of a type that lists them itself: "enum('a','b')". */
    type?: string;
    /** The values of the column's own type, where that is an enumeration with a name. */
    typeValues?: readonly string[];
    /** The conditions of the CHECK constraints on the column, as the catalog gives them. */
    checks: readonly string[];
}

export interface EnumValueExtractor {
    engine: EngineId;
    /** The values that the column may hold; nothing when its definition doesn't list them. */
    enumValues: (column: EnumColumn) => string[] | undefined;
}
