import type { Channels, Lasting } from "../../desktop/requests.ts";
import type { EngineId } from "../../language/engines.ts";
import type { TableName } from "../database-clone/cloneTypes.ts";
import type { ClonePlace } from "../database-clone/requests.ts";
import type { WrittenBlueprint } from "./databaseBlueprintTypes.ts";

/** What a blueprint has, before anything is made of it. */
export interface SeenBlueprint {
    engine: EngineId;
    /** The paths of its scripts. */
    scripts: string[];
}

/** `path` is that of an archive (.zip), or of the manifest in a blueprint's folder; "~" is the user's own folder. */
export interface DatabaseBlueprintRequests {
    /** Writes a database as readable files. The parts tell how far it is, from 0 to 1. */
    write: (source: ClonePlace, withRows: TableName[], path: string) => Lasting<number, WrittenBlueprint>;
    /** Removes files that `write` has called obsolete. */
    removeObsolete: (path: string, files: string[]) => void;
    look: (path: string) => SeenBlueprint;
    /** A script's text. */
    script: (path: string, script: string) => string;
}

export const DATABASE_BLUEPRINT_CHANNELS = {
    write: "database-blueprint:write",
    removeObsolete: "database-blueprint:removeObsolete",
    look: "database-blueprint:look",
    script: "database-blueprint:script",
} as const satisfies Channels<DatabaseBlueprintRequests>;
