import type { EngineId } from "../../language/engines.ts";
import type { Column, ColumnValue, Table } from "../metaInfo/schemaModel.ts";

/** A column of a design, which may have changed since it was read. */
export interface DesignColumn extends Column {
    /** Its name in the database; missing for a new column. */
    was?: string;
}

/**
 * A table as the user wants it. `comment`, keys, indexes and checks are as in the schema model. They use the new names of columns, and so
 * do expressions.
 */
export interface TableDesign extends Omit<Table, "columns"> {
    columns: DesignColumn[];
}

/** One statement of a save. The statements run in order. */
export interface DesignStep {
    sql: string;
    does: "add" | "change" | "drop";
    /** The changed part of the table, such as "Phone" or "FK_Order_Customer"; the table itself if one statement makes several changes. */
    about: string;
    /** The columns that it renames. */
    renames?: { from: string; to: string }[];
    /** What is permanently lost, as a sentence. */
    loses?: string;
    /** Why the server would refuse the statement at the moment, as a sentence: "The view totals uses Phone. ..." */
    fails?: string;
    /** What else stops working, in sentences: "The trigger stamp uses Phone. ..." */
    breaks?: string;
    /** What the statement costs while it runs, as a sentence: "All rows are rewritten, and nobody can read the table in the meantime." */
    costs?: string;
}

/** What the designer offers for tables on this server. */
export interface DesignerOffers {
    engine: EngineId;
    types: string[];
    valuesFrom: ColumnValue["from"][];
    /** Whether a failed save leaves the table unchanged. */
    isTransactional: boolean;
}
