import type { Table } from "../metaInfo/schemaModel.ts";

/** The name under which a SQLite table's row ids can be read, which no column may use. Undefined for tables without row ids. */
export const rowNumber = ({ columns, options }: Table): string | undefined =>
    "without rowid" in options
        ? undefined
        : ["rowid", "_rowid_", "oid"].find((word) => !columns.some((column) => column.name.toLowerCase() === word));
