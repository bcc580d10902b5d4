import type { Channels, Lasting } from "../../desktop/requests.ts";

export type ExportForm =
    | { form: "csv"; withNames: boolean }
    /** CSV that Excel opens without changing a value. `decimalComma` is for users who write 1,5. */
    | { form: "excelCsv"; decimalComma: boolean }
    | { form: "json" }
    | { form: "xlsx" }
    /**
     * INSERT statements for `table`, whose name is used exactly as written. `givesNumbers` means that the rows have values for a column that
     * the database numbers itself, and otherwise refuses to be given. SQL Server's results show that without it.
     */
    | { form: "sql"; table: string; givesNumbers?: boolean };

export interface Exported {
    /** The full path. */
    file: string;
    rows: number;
    /** How the file differs from the result, as sentences for the user. */
    notes: string[];
}

export interface ResultsExportRequests {
    /**
     * Writes all rows of a result, as filtered and ordered, to a file. "~" is the user's home folder. The file appears when it is complete.
     * An existing file is only replaced with `replace`. Otherwise this fails with the kind "exists". `columns` contains the numbers of the
     * columns to write, in their order; all by default.
     */
    write: (
        result: string,
        file: string,
        as: ExportForm,
        replace: boolean,
        columns?: number[],
    ) => Lasting<{ rows: number; of: number }, Exported>;
}

export const RESULTS_EXPORT_CHANNELS = {
    write: "results-export:write",
} as const satisfies Channels<ResultsExportRequests>;
