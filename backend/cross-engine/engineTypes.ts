import type { EngineId } from "../../language/engines.ts";
import type { CanonicalType } from "./canonicalType.ts";
import * as mssql from "./engines/mssql/index.ts";
import * as mysql from "./engines/mysql/index.ts";
import * as oracle from "./engines/oracle/index.ts";
import * as pgsql from "./engines/pgsql/index.ts";
import * as sqlite from "./engines/sqlite/index.ts";

export interface EngineTypes {
    /** Takes a column's whole type as the schema model has it. */
    toCanonical(type: string): CanonicalType;
    /** A type as wide or wider. `version` is the server's own text; without it the type suits old versions, too. */
    fromCanonical(type: CanonicalType, version?: string): string;
}

/** The types of all engines, in both directions. */
export const engineTypes = { mssql, mysql, oracle, pgsql, sqlite } as const satisfies Record<EngineId, EngineTypes>;
