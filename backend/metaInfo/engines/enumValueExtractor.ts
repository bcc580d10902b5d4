import type { EngineId } from "../../../language/engines.ts";

export interface EnumColumn {
    name: string;
    /** The conditions of the CHECK constraints on the column, as the catalog gives them. */
    checks: readonly string[];
}

export interface EnumValueExtractor {
    engine: EngineId;
    /** The values that the column may hold; nothing when its definition doesn't list them. */
    enumValues: (column: EnumColumn) => string[] | undefined;
}
