import type { EngineId } from "../../language/engines.ts";
import type { Options } from "../metaInfo/schemaModel.ts";

/** A file of a blueprint. */
export interface BlueprintFile {
    /** Relative to the blueprint's folder, with "/" as the separator. */
    path: string;
    text: string;
}

/** The contents of the file `blueprint.json`. */
export interface BlueprintManifest {
    format: 1;
    engine: EngineId;
    /** The options of the database itself, such as its collation. */
    options: Options;
}

export const manifestName = "blueprint.json";
/** Keeps Git from changing line ends, which are part of the texts in rows and routines. */
export const gitRulesName = ".gitattributes";
/** The folder of the files with rows. */
export const dataFolder = "data";

/** The parts of a statement that defines a sequence. */
export interface ParsedSequence {
    /** Creates the sequence without an owner. */
    create: string;
    /** Assigns the sequence to its owner, which must already exist. */
    own?: string;
}

export interface WrittenBundle {
    files: number;
    /** Files that were already in the folder, and whose objects no longer exist. */
    obsolete: string[];
}

export interface WrittenBlueprint extends WrittenBundle {
    /** Objects that can't be written, each with its reason, as sentences. */
    missing: string[];
}
