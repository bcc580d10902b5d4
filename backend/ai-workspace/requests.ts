import type { Channels, Lasting } from "../../desktop/requests.ts";

export interface SeenTableName {
    /** "" where the engine has none. */
    schema: string;
    name: string;
}

/** The tables and views of a database that the user has chosen for the assistant. */
export interface SeenSchema {
    connection: string;
    /** Nothing for the one that the connection begins in. */
    database?: string;
    tables: SeenTableName[];
    /** The folder with a file for each of them. */
    folder: string;
    /** When the files were last compared with the database, in milliseconds since 1970; missing until then. */
    writtenAt?: number;
    /** Why they could not be written. */
    failure?: string;
}

export interface AiWorkspaceRequests {
    /** All that the user has chosen, now and after each change. */
    watch: () => Lasting<SeenSchema[]>;
    /** Null takes the choice back: the assistant may look up every table again, and no files are kept. */
    choose: (connection: string, database: string | undefined, tables: SeenTableName[] | null) => void;
}

export const AI_WORKSPACE_CHANNELS = {
    watch: "ai-workspace:watch",
    choose: "ai-workspace:choose",
} as const satisfies Channels<AiWorkspaceRequests>;
