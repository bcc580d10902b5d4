import type { ValueKind } from "../../backend/sessions/engineSession.ts";
import type { ColumnFilter } from "../../backend/table-explorer/queryBuilder/tableQuery.ts";
import { filtersOf } from "../grid/filterText.ts";

/** Of these a value is meant, not a part of its text; quotation marks ask for the part all the same. */
const measured: ReadonlySet<ValueKind> = new Set(["integer", "number", "boolean", "date", "timestamp", "instant", "time"]);

/** What is typed above a column, as the server is asked for it. */
export function tableFilters(column: string, kind: ValueKind, typed: string): ColumnFilter[] {
    const isQuoted = typed.trim().startsWith('"');
    return filtersOf(0, typed)
        .filter((filter, at) => at === 0 || filter.is !== "null")
        .map((filter) => ({
            ...filter,
            column,
            is: filter.is === "contained" && measured.has(kind) && !isQuoted ? "equal" : filter.is,
        }));
}

/** What must be typed to find exactly this value. */
export const exactFilter = (value: string | null): string =>
    value === null ? "= NULL" : /^(?:null|".*"|\s.*|.*\s|)$/is.test(value) ? `= "${value}"` : `= ${value}`;
