import type { EngineId } from "../../language/engines.ts";
import { textInSql } from "../../language/sqlTexts.ts";
import { StatementError } from "../sessions/backendSession.ts";
import type { OpenedTable } from "./openedTable.ts";

/**
 * Queries for the declared SRIDs of a table's columns, one for each possible form of the catalog. `name` is the table's name as a literal.
 * The other engines store the SRID in each value.
 */
const questions: Partial<Record<EngineId, (name: string) => string[]>> = {
    // For MariaDB, then for MySQL.
    mysql: (name) => [
        `SELECT g_geometry_column, srid FROM information_schema.geometry_columns WHERE g_table_schema = DATABASE() AND g_table_name = ${name}`,
        `SELECT column_name, srs_id FROM information_schema.st_geometry_columns WHERE table_schema = DATABASE() AND table_name = ${name}`,
    ],
    // For GeoPackage, then for SpatiaLite.
    sqlite: (name) => [
        `SELECT column_name, srs_id FROM gpkg_geometry_columns WHERE lower(table_name) = lower(${name})`,
        `SELECT f_geometry_column, srid FROM geometry_columns WHERE lower(f_table_name) = lower(${name})`,
    ],
};

/** Whether the engine has declared SRIDs. */
export const hasDeclaredSrids = (engine: EngineId): boolean => questions[engine] !== undefined;

export async function declaredSrids({ session, engine, place, signal }: OpenedTable): Promise<[column: string, srid: number][]> {
    for (const question of questions[engine]?.(textInSql(engine, place.name)) ?? []) {
        try {
            const rows = await session.rows(question, { signal });
            return rows.flatMap(([column, srid]): [string, number][] => (Number(srid) > 0 ? [[String(column), Number(srid)]] : []));
        } catch (error) {
            // This server's catalog has the other form, or none.
            if (!(error instanceof StatementError)) {
                throw error;
            }
        }
    }
    return [];
}
