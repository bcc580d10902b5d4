import type { Table } from "../metaInfo/schemaModel.ts";

/** In SQLite, the name for the rows' own numbers that no column has taken; nothing for tables without such numbers. */
export const rowNumber = ({ columns, options }: Table): string | undefined =>
    "without rowid" in options
        ? undefined
        : ["rowid", "_rowid_", "oid"].find((word) => !columns.some((column) => column.name.toLowerCase() === word));
