import type { Channels, Lasting } from "../../desktop/requests.ts";
import type { TablePlace } from "../table-explorer/requests.ts";
import type { DesignerOffers, DesignStep, TableDesign } from "./designTypes.ts";

/** The current design of a table. */
export interface ReadDesign {
    /** Missing if the place names no table. Then a new table is designed. */
    design?: TableDesign;
    offers: DesignerOffers;
    /** The number of rows as estimated by the server; missing if it has no estimate. */
    rows?: number;
}

/** The current table after a save. It has no design if the table no longer exists. */
type ReadAgain = Pick<ReadDesign, "design">;

export type DesignSaved =
    /** `read` is the table after the save, possibly under a new name. */
    | { is: "saved"; read: ReadAgain }
    /**
     * Someone else has changed the table, or something that depends on it, so nothing was run.
     */
    | { is: "changed"; read: ReadAgain }
    /**
     * The server refused a statement. If `step` is missing, all statements had run, but something else in the database would have stopped
     * working. `done` earlier statements remain in effect, which is 0 if the save is one transaction. `isUnknown` means that the session
     * was lost and the server may have finished the statement.
     */
    | { is: "refused"; step?: DesignStep; why: string; code?: string; done: number; isUnknown?: boolean; read: ReadAgain };

export interface TableDesignerRequests {
    /** Reads a table. If the place names no table, returns only what a new one can have. */
    read: (place: TablePlace) => Lasting<never, ReadDesign>;
    /**
     * Returns the statements that turn `before`, the design as it was read, into `after`. Without `before`, they create a new table.
     * Rejects with a sentence if the design isn't a valid table.
     */
    plan: (place: TablePlace, before: TableDesign | undefined, after: TableDesign) => Lasting<never, DesignStep[]>;
    /**
     * Runs the statements that the user was shown: `shown` has their `sql`. Each part is the index of the statement that is running now,
     * from 0.
     */
    save: (place: TablePlace, before: TableDesign | undefined, after: TableDesign, shown: string[]) => Lasting<number, DesignSaved>;
}

export const TABLE_DESIGNER_CHANNELS = {
    read: "table-designer:read",
    plan: "table-designer:plan",
    save: "table-designer:save",
} as const satisfies Channels<TableDesignerRequests>;
