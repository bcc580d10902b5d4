import type { EngineId } from "../../language/engines.ts";
import type { Column, ColumnValue, Table } from "../metaInfo/schemaModel.ts";

/** A column on its way from what it was. */
export interface DesignColumn extends Column {
    /** Its name in the database; missing while it is new. */
    was?: string;
}

/**
 * A table as the user wants it. `comment`, keys, indexes and checks are the model's own. They call columns by their new names, and so do
 * expressions.
 */
export interface TableDesign extends Omit<Table, "columns"> {
    columns: DesignColumn[];
}

/** One statement of a save, in the order in which they run. */
export interface DesignStep {
    sql: string;
    does: "add" | "change" | "drop";
    /** What of the table it is about: "Phone", "FK_Order_Customer"; the table itself where one statement makes several changes. */
    about: string;
    /** What is gone for good afterwards, as a sentence. */
    loses?: string;
    /** Why the server would refuse it just now, as a sentence: "The view totals uses Phone. ..." */
    fails?: string;
    /** What else no longer works afterwards, in sentences: "The trigger stamp uses Phone. Change it, too, or it won't work any more." */
    breaks?: string;
    /** What it costs while it runs, as a sentence: "All rows are rewritten, and nobody can read the table in the meantime." */
    costs?: string;
}

/** What a table's designer offers on this server. */
export interface DesignerOffers {
    engine: EngineId;
    types: string[];
    valuesFrom: ColumnValue["from"][];
    /** Whether a failed save leaves the table as it was. */
    isTransactional: boolean;
}
