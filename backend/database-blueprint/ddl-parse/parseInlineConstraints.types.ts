/** A table's statement without the constraints that speak of other tables. */
export interface ParsedTable {
    create: string;
    /** What adds them once all tables are there and have their rows: "FOREIGN KEY (a) REFERENCES b". */
    foreignKeys: string[];
    /** As the statement writes it. */
    path: string;
}
