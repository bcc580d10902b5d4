/** Everything that an import needs to start, or to continue after a restart. */
export interface ImportJobInputs {
    /** The id of the saved account. */
    account: string;
    table: string;
    /** The full path of the file. */
    file: string;
    /** Identifies the content of the file. */
    stamp: string;
    /** The number of entities in the file. */
    of: number;
    /** What happens to existing entities with the same keys. */
    existing: "keep" | "replace";
    /** The number of entities from the file that have been processed, from the beginning. */
    done: number;
    /**
     * The number of entities that already existed and were left unchanged. Missing after an interruption, since the import's own entities
     * can't be distinguished from them.
     */
    kept?: number;
}
