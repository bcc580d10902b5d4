import type { TablePort } from "../tablePort.ts";
import type { FilePiece } from "./entityFile.ts";

/** What an import reads from and writes to. */
export interface TablesIoPort extends Pick<TablePort, "write" | "look"> {
    /** Tells the content of a file apart from any other. */
    stampOf(file: string, signal: AbortSignal): Promise<string>;
    /** Changes with every change of the file, and costs nothing. */
    momentOf(file: string): Promise<string>;
    /** Its entities from the beginning. */
    read(file: string): AsyncGenerator<FilePiece>;
}
