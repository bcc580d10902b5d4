import type { ColumnFilter } from "../../backend/table-explorer/queryBuilder/tableQuery.ts";
import type { TableShape } from "../../backend/table-explorer/requests.ts";
import { filtersOf } from "../grid/filterText.ts";

/** Converts the text typed above a column to filters for the server, which never finds NULL with a comparison. */
export const tableFilters = ({ name, kind }: TableShape["columns"][number], typed: string): ColumnFilter[] =>
    filtersOf(0, typed, kind)
        .slice(0, 1)
        .map((filter) => ({ ...filter, column: name }));

/** The filter text that finds exactly this value. */
export const exactFilter = (value: string | null): string =>
    value === null ? "= NULL" : /^(?:null|".*"|\s.*|.*\s|)$/is.test(value) ? `= "${value}"` : `= ${value}`;
