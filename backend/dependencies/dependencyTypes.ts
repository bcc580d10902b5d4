import type { ObjectName } from "../metaInfo/schemaModel.ts";

/** One object needs another. Both are identified by their positions in the list of objects. */
export interface Dependency {
    from: number;
    to: number;
    /** The reason in a few words, such as "Reads" or "Key FK_Invoice_Customer". */
    because: string;
    /** Whether the needed object's name should follow the reason. */
    namesIt: boolean;
}

/** All dependencies in a database. */
export interface DependencyGraph {
    objects: ObjectName[];
    dependencies: Dependency[];
    /** When the structure was read, in milliseconds since 1970. */
    at: number;
}
