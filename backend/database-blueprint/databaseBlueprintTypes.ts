import type { EngineId } from "../../language/engines.ts";
import type { Options } from "../metaInfo/schemaModel.ts";

/** A file of a blueprint. */
export interface BlueprintFile {
    /** From the blueprint's own folder on, with "/" between the names. */
    path: string;
    text: string;
}

/** What a blueprint says of itself, in the file `blueprint.json`. */
export interface BlueprintManifest {
    format: 1;
    engine: EngineId;
    /** The database's own, such as the order of its texts. */
    options: Options;
}

export const manifestName = "blueprint.json";
/** Its files have rows. */
export const dataFolder = "data";

/** A sequence as its statement defines it, taken apart. */
export interface ParsedSequence {
    /** Makes it without an owner. */
    create: string;
    /** Gives it its owner, which must be there then. */
    own?: string;
}

export interface WrittenBundle {
    files: number;
    /** Files of a folder that was there, whose objects are gone. */
    obsolete: string[];
}

export interface WrittenBlueprint extends WrittenBundle {
    /** What can't be written, each with its reason as a sentence. */
    missing: string[];
}
