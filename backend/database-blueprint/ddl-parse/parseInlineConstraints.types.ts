/** A CREATE TABLE statement without its references to other tables. */
export interface ParsedTable {
    create: string;
    /** The clauses that add them once all tables exist and contain their rows: "FOREIGN KEY (a) REFERENCES b". */
    foreignKeys: string[];
    /** The table's path as written in the statement. */
    path: string;
}
