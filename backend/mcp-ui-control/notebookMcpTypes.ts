import type { ExportForm } from "../results-export/requests.ts";

/** A result that the window shows. */
export interface ShownResult {
    id: string;
    connection: { id: string; name: string };
    columns: string[];
    rows: number;
}

/** The input of the tool that writes a result into a file. */
export interface ExportRequest {
    /** The id of the result. */
    result: string;
    /** The path; "~" is the user's home folder. */
    file: string;
    form: ExportForm["form"];
    /** The table for INSERT statements. */
    table?: string;
    replace: boolean;
}
