import type { ExportForm } from "../results-export/requests.ts";

/** A result that the window shows. */
export interface ShownResult {
    id: string;
    connection: { id: string; name: string };
    columns: string[];
    rows: number;
}

/** What the tool is asked for that writes a result into a file. */
export interface ExportRequest {
    /** The result's id. */
    result: string;
    /** "~" is the user's own folder. */
    file: string;
    form: ExportForm["form"];
    /** For statements that insert the rows. */
    table?: string;
    replace: boolean;
}
