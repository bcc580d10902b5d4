import type { Channels, Lasting } from "../../../desktop/requests.ts";
import type { ImportJobInputs } from "./import/job/importJobInputs.ts";
import type { EntityPage, EntityWrite } from "./tablePort.ts";
import type { WrittenEntities } from "./tableWrites.ts";

/** An entity to write. `name` identifies it in the window. */
export type NamedWrite = EntityWrite & {
    name: string;
    /** The names of values to remove from a changed entity. */
    without?: string[];
};

/** A line that isn't a valid entity. */
export interface BrokenLine {
    line: number;
    why: string;
}

/** What an import needs to know about a file. */
export interface CheckedFile extends Pick<ImportJobInputs, "file" | "stamp" | "of"> {
    /** The columns without a type. Their values are texts. */
    untyped: string[];
    /** The first lines that aren't valid entities, with the reason. */
    broken: BrokenLine[];
    brokenCount: number;
}

export interface TableImport extends ImportJobInputs {
    id: string;
    /** A stopped import can be continued. */
    state: "running" | "stopped" | "done";
    /** What it is waiting for, or why it stopped if the user didn't stop it. */
    why?: string;
}

export interface TableAddress {
    /** The id of the saved account. */
    account: string;
    table: string;
}

export interface ExportProgress {
    /** The number of entities so far. */
    done: number;
    /** What the export is waiting for. */
    why?: string;
}

export interface TableRequests {
    create: (account: string, table: string) => void;
    remove: (account: string, table: string) => void;
    /** Returns entities in the order of their keys. The filter uses the service's own syntax, and "" returns all. */
    page: (table: TableAddress, filter: string, from: string | undefined, count: number) => Lasting<never, EntityPage>;
    /** Sends the number of entities that have been tried. */
    write: (table: TableAddress, writes: NamedWrite[]) => Lasting<number, WrittenEntities>;
    /** Exports all entities that match the filter to a CSV file, and returns their number. */
    exportTo: (table: TableAddress, filter: string, file: string) => Lasting<ExportProgress, number>;
    /** Reads a complete CSV file, and sends the share that has been read, from 0 to 1. */
    checkFile: (file: string) => Lasting<number, CheckedFile>;
    startImport: (inputs: ImportJobInputs) => void;
    stopImport: (id: string) => void;
    goOnWithImport: (id: string) => void;
    forgetImport: (id: string) => void;
    /** Sends all imports now and after each change. */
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
