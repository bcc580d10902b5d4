import type { ValueKind } from "../../backend/sessions/engineSession.ts";
import type { ColumnFilter } from "../../backend/table-explorer/queryBuilder/tableQuery.ts";
import { filtersOf } from "../grid/filterText.ts";

/** For these kinds, the filter text is a value to compare with, not a part of the text. Quotation marks search for a part anyway. */
const measured: ReadonlySet<ValueKind> = new Set(["integer", "number", "boolean", "date", "timestamp", "instant", "time"]);

/** Converts the text typed above a column to filters for the server. `kept` converts a typed value as in a cell. */
export function tableFilters(column: string, kind: ValueKind, typed: string, kept: (value: string) => string): ColumnFilter[] {
    const isQuoted = typed.trim().startsWith('"');
    return filtersOf(0, typed)
        .filter((filter, at) => at === 0 || filter.is !== "null")
        .map((filter) => ({
            ...filter,
            column,
            is: filter.is === "contained" && measured.has(kind) && !isQuoted ? ("equal" as const) : filter.is,
        }))
        .map((filter) => (filter.value === undefined || filter.is === "contained" ? filter : { ...filter, value: kept(filter.value) }));
}

/** The filter text that finds exactly this value. */
export const exactFilter = (value: string | null): string =>
    value === null ? "= NULL" : /^(?:null|".*"|\s.*|.*\s|)$/is.test(value) ? `= "${value}"` : `= ${value}`;
