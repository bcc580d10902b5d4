import type { FileColumn } from "./importTypes.ts";
import type { PreviewCell, ShownRow } from "./requests.ts";
import { createColumnReader } from "./rowSource.ts";
import { openOrder } from "./timeReaders.ts";

/** The file's first rows as they will be written, column by column. */
export function previewOf(columns: readonly FileColumn[], decimalComma: boolean, rows: readonly ShownRow[]): PreviewCell[][] {
    return columns.map((column) => {
        const read = createColumnReader(column, decimalComma);
        return rows.map(({ values }) => {
            const written = values[column.from] ?? null;
            const value = read(written);
            // The page asks for what is open: until then such a value is neither right nor wrong.
            return value === openOrder
                ? written
                : value === null || typeof value === "string"
                  ? value
                  : { written: written ?? "", why: value.why };
        });
    });
}
