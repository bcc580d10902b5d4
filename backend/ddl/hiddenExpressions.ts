// SQL Server hides the expressions of checks, defaults and computed columns from logins that may only read or change a table's rows. They are
// empty then.
import type { Column, SchemaObject, Table } from "../metaInfo/schemaModel.ts";

const isHidden = ({ value }: Column): boolean => "expression" in value && value.expression === "";
const hidesChecks = ({ checks }: Table): boolean => checks.some(({ expression }) => expression === "");

export const hidesExpressions = (object: SchemaObject): boolean =>
    object.kind === "table" && (hidesChecks(object) || object.columns.some(isHidden));

/**
 * Returns a table without its hidden expressions. If `known` is the same table in another database, its parts take their place. They also
 * replace what is only hidden there, so that it counts as equal.
 */
export function withoutHidden(table: Table, known?: Table): Table {
    return {
        ...table,
        columns: table.columns.map((column): Column => {
            const own = known?.columns.find(({ name }) => name === column.name);
            return isHidden(column) || (own && isHidden(own)) ? { ...column, value: own?.value ?? { from: "nothing" } } : column;
        }),
        checks: hidesChecks(table) || (known && hidesChecks(known)) ? (known?.checks ?? []) : table.checks,
    };
}
