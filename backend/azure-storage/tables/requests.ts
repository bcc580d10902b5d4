import type { Channels, Lasting } from "../../../desktop/requests.ts";
import type { ImportJobInputs } from "./import/job/importJobInputs.ts";
import type { EntityPage, EntityWrite } from "./tablePort.ts";
import type { WrittenEntities } from "./tableWrites.ts";

/** An entity that is to be written, by the window's own name for it. */
export type NamedWrite = EntityWrite & {
    name: string;
    /** Values that a changed entity shall no longer have. */
    without?: string[];
};

/** A line that is no entity. */
export interface BrokenLine {
    line: number;
    why: string;
}

/** What a file has for an import. */
export interface CheckedFile extends Pick<ImportJobInputs, "file" | "stamp" | "of"> {
    /** Columns without a type of their own, whose values are texts. */
    untyped: string[];
    /** Lines that are no entities, the first ones with the reason. */
    broken: BrokenLine[];
    brokenCount: number;
}

export interface TableImport extends ImportJobInputs {
    id: string;
    /** One that is stopped can go on where it stood. */
    state: "running" | "stopped" | "done";
    /** Why it stopped, where nobody has stopped it. */
    why?: string;
}

export interface TableAddress {
    /** The id of the saved account. */
    account: string;
    table: string;
    /** The address of the tables that are meant. Requests are refused once the account leads to others. */
    address?: string;
}

export interface TableRequests {
    create: (account: string, table: string) => void;
    remove: (account: string, table: string) => void;
    /** In the order of their keys. The filter is in the service's own words, "" for all. */
    page: (table: TableAddress, filter: string, from: string | undefined, count: number) => Lasting<never, EntityPage>;
    /** Tells how many have been tried. */
    write: (table: TableAddress, writes: NamedWrite[]) => Lasting<number, WrittenEntities>;
    /** Writes all entities that fit the filter into a CSV file, and tells how many have come. */
    exportTo: (table: TableAddress, filter: string, file: string) => Lasting<number, number>;
    /** Reads a whole CSV file, and tells which share (0 to 1) has been read. */
    checkFile: (file: string) => Lasting<number, CheckedFile>;
    startImport: (inputs: ImportJobInputs) => void;
    stopImport: (id: string) => void;
    goOnWithImport: (id: string) => void;
    forgetImport: (id: string) => void;
    /** All imports, now and after each change. */
    watchImports: () => Lasting<TableImport[]>;
}

export const S4_CHANNELS = {
    create: "storage:tables:create",
    remove: "storage:tables:remove",
    page: "storage:tables:page",
    write: "storage:tables:write",
    exportTo: "storage:tables:export-to",
    checkFile: "storage:tables:check-file",
    startImport: "storage:tables:start-import",
    stopImport: "storage:tables:stop-import",
    goOnWithImport: "storage:tables:go-on-with-import",
    forgetImport: "storage:tables:forget-import",
    watchImports: "storage:tables:watch-imports",
} as const satisfies Channels<TableRequests>;
