import type { Channels, Lasting } from "../../desktop/requests.ts";
import type { TablePlace } from "../table-explorer/requests.ts";
import type { DesignerOffers, DesignStep, TableDesign } from "./designTypes.ts";

/** A table's design as it is just now. */
export interface ReadDesign {
    /** Missing when the place names no table: then a new one is designed. */
    design?: TableDesign;
    offers: DesignerOffers;
    /** As the server estimates it; missing where it has no idea. */
    rows?: number;
}

export type DesignSaved =
    /** `read` is the table as it is now, maybe under its new name. */
    | { is: "saved"; read: ReadDesign }
    /**
     * Somebody else has changed the table, or something that depends on it, and nothing ran. `read` is the table as it is now; without a
     * design it's gone.
     */
    | { is: "changed"; read: ReadDesign }
    /**
     * The server refused a statement; without one all had run, but something else in the database wouldn't work any more. `done` of
     * those before it stay; none where the save is one transaction. `isUnknown` means that the session was lost, and the server may have
     * finished the statement.
     */
    | { is: "refused"; step?: DesignStep; why: string; code?: string; done: number; isUnknown?: boolean; read: ReadDesign };

export interface TableDesignerRequests {
    /** Without a name in its place it tells what a new table can have. */
    read: (place: TablePlace) => Lasting<never, ReadDesign>;
    /**
     * The statements that make `after` out of `before`, the design as it was read; without it, those of a new table. A design that
     * can't be a table is refused with a sentence.
     */
    plan: (place: TablePlace, before: TableDesign | undefined, after: TableDesign) => Lasting<never, DesignStep[]>;
    /** Runs the statements that the user was shown: `shown` has their `sql`. Each part is the number of the one that runs now, from 0 on. */
    save: (place: TablePlace, before: TableDesign | undefined, after: TableDesign, shown: string[]) => Lasting<number, DesignSaved>;
}

export const TABLE_DESIGNER_CHANNELS = {
    read: "table-designer:read",
    plan: "table-designer:plan",
    save: "table-designer:save",
} as const satisfies Channels<TableDesignerRequests>;
