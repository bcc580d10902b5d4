// SQL Server hides the expressions of checks, defaults and computed columns from logins that may only read or change a table's rows. They are
// empty then.
import type { Check, Column, SchemaObject } from "../metaInfo/schemaModel.ts";

/** A table, or what a table type consists of. */
interface Parts {
    columns: Column[];
    checks?: Check[];
}

const isHidden = ({ value }: Column): boolean => "expression" in value && value.expression === "";
const hidesChecks = ({ checks = [] }: Parts): boolean => checks.some(({ expression }) => expression === "");

/**
 * Returns the parts without hidden expressions. If `known` is the same table in another database, its parts take their place. They also
 * replace what is only hidden there, so that it counts as equal.
 */
export function withoutHidden<Own extends Parts>(table: Own, known?: Parts): Own {
    return {
        ...table,
        columns: table.columns.map((column): Column => {
            const own = known?.columns.find(({ name }) => name === column.name);
            return isHidden(column) || (own && isHidden(own)) ? { ...column, value: own?.value ?? { from: "nothing" } } : column;
        }),
        ...((hidesChecks(table) || (known && hidesChecks(known))) && { checks: known?.checks ?? [] }),
    };
}

/** Returns the object as far as it can be written. If something is hidden, it is another one. */
export function writableParts(object: SchemaObject): SchemaObject {
    const parts = object.kind === "table" ? object : object.kind === "type" && object.body.form === "composite" ? object.body : undefined;
    if (!parts || !(hidesChecks(parts) || parts.columns.some(isHidden))) {
        return object;
    }
    return object.kind === "table" ? withoutHidden(object) : ({ ...object, body: withoutHidden(parts) } as SchemaObject);
}
