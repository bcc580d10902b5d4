import { startDatabase, type SavedConnection } from "../../backend/connections/savedConnection.ts";
import type { EngineId } from "../../language/engines.ts";

export interface DatabasePlace {
    connection: SavedConnection;
    /** Undefined for the connection's own database. */
    database: string | undefined;
}

const usualSchemas: Partial<Record<EngineId, string>> = { mssql: "dbo", pgsql: "public" };

/** The schema of names that are written without one. Undefined for engines without schemas, and if only the server knows it. */
export const usualSchema = ({ connection, database }: DatabasePlace): string | undefined =>
    connection.engine === "oracle" ? (database ?? startDatabase(connection)) : usualSchemas[connection.engine];

/** What people call a place in which a session can start. */
export const databaseWord = ({ engine }: SavedConnection): string => (engine === "oracle" ? "schema" : "database");
