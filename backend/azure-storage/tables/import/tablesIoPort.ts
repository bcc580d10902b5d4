import type { TablePort } from "../tablePort.ts";
import type { FilePiece } from "./entityFile.ts";

/** The file and the tables that an import uses. */
export interface TablesIoPort extends Pick<TablePort, "write" | "look"> {
    /** Returns a text that identifies the content of a file. */
    stampOf(file: string, signal: AbortSignal): Promise<string>;
    /** Returns a text that changes with every change of the file, without reading it. */
    momentOf(file: string): Promise<string>;
    /** Reads the entities of a file from the beginning. */
    read(file: string): AsyncGenerator<FilePiece>;
}
