import type { AskRows } from "../../../backend/catalogQuery.ts";

/** Changes to one kind of object. */
export interface ChangeKind {
    /** Finds those that can be changed, always in the same order: a row of names and texts for each. */
    of: string;
    /** Each makes a statement of such a row. */
    by: ((...found: string[]) => string)[];
}

export interface EngineChanges {
    /** Makes what is changed; a statement a line. */
    schema: string;
    kinds: ChangeKind[];
    /** The server's own description of a database, in parts, without what no script can change. */
    describe: (database: { port: number; name: string; ask: AskRows }) => Promise<string[]>;
}
