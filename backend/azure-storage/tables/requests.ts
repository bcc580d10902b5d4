import type { Channels, Lasting } from "../../../desktop/requests.ts";
import type { EntityPage, EntityWrite } from "./tablePort.ts";
import type { WrittenEntities } from "./tableWrites.ts";

/** An entity that is to be written, by the window's own name for it. */
export type NamedWrite = EntityWrite & {
    name: string;
    /** Values that a changed entity shall no longer have. */
    without?: string[];
};

export interface TableRequests {
    create: (account: string, table: string) => void;
    remove: (account: string, table: string) => void;
    /** In the order of their keys. The filter is in the service's own words, "" for all. */
    page: (account: string, table: string, filter: string, from: string | undefined, count: number) => Lasting<never, EntityPage>;
    /** Tells how many have been tried. */
    write: (account: string, table: string, writes: NamedWrite[]) => Lasting<number, WrittenEntities>;
}

export const S4_CHANNELS = {
    create: "storage:tables:create",
    remove: "storage:tables:remove",
    page: "storage:tables:page",
    write: "storage:tables:write",
} as const satisfies Channels<TableRequests>;
