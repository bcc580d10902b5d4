import type { SavedConnection } from "../../backend/connections/savedConnection.ts";

export interface DatabasePlace {
    connection: SavedConnection;
    /** Undefined for the database that the connection itself opens. */
    database: string | undefined;
}
