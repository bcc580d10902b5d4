import type { Channels, Lasting } from "../../desktop/requests.ts";

export interface SeenTableName {
    /** Empty if the engine has no schemas. */
    schema: string;
    name: string;
}

/** The tables and views of a database that the user has chosen for the assistant. */
export interface SeenSchema {
    connection: string;
    /** Missing for the connection's default database. */
    database?: string;
    tables: SeenTableName[];
    /** The folder with one file for each table. */
    folder: string;
    /** When the files were last compared with the database, in milliseconds since 1970; missing until then. */
    writtenAt?: number;
    /** Why the files couldn't be written. */
    failure?: string;
}

export interface AiWorkspaceRequests {
    /** Sends all of the user's choices, now and after each change. */
    watch: () => Lasting<SeenSchema[]>;
    /** Null removes the choice. The assistant may then look up every table again, and the files are deleted. */
    choose: (connection: string, database: string | undefined, tables: SeenTableName[] | null) => void;
}

export const AI_WORKSPACE_CHANNELS = {
    watch: "ai-workspace:watch",
    choose: "ai-workspace:choose",
} as const satisfies Channels<AiWorkspaceRequests>;
