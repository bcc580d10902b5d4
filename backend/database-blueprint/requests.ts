import type { Channels, Lasting } from "../../desktop/requests.ts";
import type { EngineId } from "../../language/engines.ts";
import type { TableName } from "../database-clone/cloneTypes.ts";
import type { ClonePlace } from "../database-clone/requests.ts";
import type { WrittenBlueprint } from "./databaseBlueprintTypes.ts";

/** The contents of a blueprint, before a database is created from it. */
export interface SeenBlueprint {
    engine: EngineId;
    /** The paths of its scripts. */
    scripts: string[];
}

/** `path` is an archive (.zip), or the manifest in a blueprint's folder. "~" is the user's home folder. */
export interface DatabaseBlueprintRequests {
    /** Writes a database as readable files. Reports the progress, from 0 to 1. */
    write: (source: ClonePlace, withRows: TableName[], path: string) => Lasting<number, WrittenBlueprint>;
    /** Removes files that `write` has reported as obsolete. */
    removeObsolete: (path: string, files: string[]) => void;
    look: (path: string) => SeenBlueprint;
    /** Returns the text of a script. */
    script: (path: string, script: string) => string;
}

export const DATABASE_BLUEPRINT_CHANNELS = {
    write: "database-blueprint:write",
    removeObsolete: "database-blueprint:removeObsolete",
    look: "database-blueprint:look",
    script: "database-blueprint:script",
} as const satisfies Channels<DatabaseBlueprintRequests>;
