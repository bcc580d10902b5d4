import type { ObjectName } from "../metaInfo/schemaModel.ts";

/** One object needs another. Both are told by their places among the objects. */
export interface Dependency {
    from: number;
    to: number;
    /** In a few words, behind which the name of the needed one may stand: "Reads", "Key FK_Invoice_Customer". */
    because: string;
    /** Whether the needed one's name belongs behind it. */
    namesIt: boolean;
}

/** Who needs whom in a whole database. */
export interface DependencyGraph {
    objects: ObjectName[];
    dependencies: Dependency[];
    /** When the structure was read, in milliseconds since 1970. */
    at: number;
}
