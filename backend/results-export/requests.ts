import type { Channels, Lasting } from "../../desktop/requests.ts";

export type ExportForm =
    | { form: "csv"; withNames: boolean }
    /** CSV that Excel opens without changing a value. `decimalComma` where people write 1,5. */
    | { form: "excelCsv"; decimalComma: boolean }
    | { form: "json" }
    | { form: "xlsx" }
    /** Statements that insert the rows into `table`, whose name is taken as it is written. */
    | { form: "sql"; table: string };

export interface Exported {
    /** With its whole path. */
    file: string;
    rows: number;
    /** What the file has not, or has otherwise than the result; sentences for the user. */
    notes: string[];
}

export interface ResultsExportRequests {
    /**
     * Writes all rows of a result, or of its arrangement, into a file ("~" is the user's folder), which appears when it is whole. It takes the place of
     * another one only with `replace`: otherwise it fails with the kind "exists".
     */
    write: (result: string, file: string, as: ExportForm, replace: boolean) => Lasting<{ rows: number; of: number }, Exported>;
}

export const RESULTS_EXPORT_CHANNELS = {
    write: "results-export:write",
} as const satisfies Channels<ResultsExportRequests>;
