/** All that an import must know to begin, or to go on after a restart. */
export interface ImportJobInputs {
    /** The id of the saved account. */
    account: string;
    table: string;
    /** The address of the tables that the user meant. It goes into no others, wherever the account leads later. */
    address?: string;
    /** With its whole path. */
    file: string;
    /** Of the file's content. */
    stamp: string;
    /** How many entities the file has. */
    of: number;
    /** What becomes of entities with the same keys that are there already. */
    existing: "keep" | "replace";
    /** So many of the file's first entities have been dealt with. */
    done: number;
    /** How many were there already and have been left as they were. Missing once an attempt has ended early: its own can't be told from them. */
    kept?: number;
}
