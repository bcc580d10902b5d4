import type { SavedConnection } from "../../backend/connections/savedConnection.ts";

export interface DatabasePlace {
    connection: SavedConnection;
    /** Undefined for the connection's own database. */
    database: string | undefined;
}
