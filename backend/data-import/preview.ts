import type { FileColumn } from "./importTypes.ts";
import type { PreviewCell, ShownRow } from "./requests.ts";
import { createColumnReader } from "./rowSource.ts";
import { openOrder } from "./timeReaders.ts";

/** Returns the file's first rows as they will be written, column by column. */
export function previewOf(columns: readonly FileColumn[], decimalComma: boolean, rows: readonly ShownRow[]): PreviewCell[][] {
    return columns.map((column) => {
        const read = createColumnReader(column, decimalComma);
        const written = rows.map(({ values }) => values[column.from] ?? null);
        const values = written.map((value, at) => read(value, rows[at]!.numbers?.includes(column.from)));
        // The page asks for the order of day and month. Until then, these dates are neither right nor wrong.
        return values.includes(openOrder)
            ? written
            : values.map((value, at) =>
                  value === null || typeof value === "string" ? value : { written: written[at] ?? "", why: value.why },
              );
    });
}
