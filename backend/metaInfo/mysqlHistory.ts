import type { Column, Table } from "./schemaModel.ts";

const isEdge = ({ value }: Column, edge: string): boolean => value.from === "expression" && value.expression.toUpperCase() === edge;

/** The columns that contain the start and end of each row's validity, if MariaDB keeps the table's history. */
export function historyColumns({ options, columns }: Table): [start: string, end: string] | undefined {
    if (!/\bwith system versioning\b/i.test(options.definition ?? "")) {
        return undefined;
    }
    const called = (edge: string): string | undefined => columns.find((column) => isEdge(column, edge))?.name;
    return [called("ROW START") ?? "row_start", called("ROW END") ?? "row_end"];
}
