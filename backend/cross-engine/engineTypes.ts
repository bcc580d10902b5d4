import type { EngineId } from "../../language/engines.ts";
import type { CanonicalType } from "./canonicalType.ts";
import * as mssql from "./engines/mssql/index.ts";
import * as mysql from "./engines/mysql/index.ts";
import * as oracle from "./engines/oracle/index.ts";
import * as pgsql from "./engines/pgsql/index.ts";
import * as sqlite from "./engines/sqlite/index.ts";

export interface EngineTypes {
    /** Accepts a column's complete type as it appears in the schema model. */
    toCanonical(type: string): CanonicalType;
    /**
     * Returns a type that is at least as wide. `version` is the server's own version text; without it, the type also works on old versions.
     */
    fromCanonical(type: CanonicalType, version?: string): string;
}

/** The types of all engines, in both directions. */
export const engineTypes = { mssql, mysql, oracle, pgsql, sqlite } as const satisfies Record<EngineId, EngineTypes>;
