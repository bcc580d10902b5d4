import type { AskRows } from "../../../backend/catalogQuery.ts";

/** Changes to one kind of object. */
export interface ChangeKind {
    /** A query for the objects that can be changed, always in the same order. Each row has the names and texts of one object. */
    of: string;
    /** Functions that turn such a row into a statement. */
    by: ((...found: string[]) => string)[];
}

export interface EngineChanges {
    /** Creates the objects to change, one statement on each line. */
    schema: string;
    kinds: ChangeKind[];
    /** The server's own description of a database, in parts. Anything that no script can change is left out. */
    describe: (database: { port: number; name: string; ask: AskRows }) => Promise<string[]>;
}
