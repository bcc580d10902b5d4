/*
 * Decides whether an import can go ahead as it is set up and words the first obstacle for the
 * user. importProblem runs its checks in a fixed order, from the database and the file's rows to
 * the table and the mapping of columns, and returns at the first that applies. A new table is
 * handed on to newTableProblem, an existing one is checked for columns that still need a value.
 * The finders for open dates and numbers stand apart, so a caller has to ask them as well.
 */
import { isCutName } from "../../language/sqlNames.ts";
import { connectionOf } from "../connections/connectionStore.ts";
import { nameOfPath } from "../files/paths.ts";
import { databaseOf } from "../metaInfo/metaInfoStore.ts";
import type { ImportDraft } from "./importDrafts.ts";
import { doubledColumn, isNumber, isTime, missingColumns, type PlannedColumn } from "./importPlan.ts";
import type { ImportState } from "./importState.ts";
import { schemaOf } from "./importTarget.ts";

/** The first column with a date that only the user can interpret. */
export const openColumn = ({ columns }: Pick<ImportDraft, "columns">): PlannedColumn | undefined =>
    columns.find(({ column, guess }) => column && isTime(column.type) && column.dayFirst === undefined && guess.openDate !== undefined);

/** The first column with a number that only the user can interpret. */
export const openNumberColumn = ({ columns }: Pick<ImportDraft, "columns">): PlannedColumn | undefined =>
    columns.find((planned) => isNumber(planned) && planned.guess.openNumber !== undefined);

const listed = (names: readonly string[]): string => new Intl.ListFormat("en", { type: "conjunction" }).format(names);

/** Both texts are complete sentences. */
export interface ImportProblem {
    /**
     * The obstacle itself. It has to make sense without the advice, because whyNotNow shows it
     * alone as a hint.
     */
    what: string;
    advice: string;
}

/**
 * Needs a connection that still exists, since its engine and schema are used without a check.
 * `names` holds the target names of the imported columns.
 */
function newTableProblem(name: string, names: readonly string[], state: ImportState): ImportProblem | undefined {
    const connection = connectionOf(state.connection)!;
    if (name.trim() === "" || names.includes("")) {
        return name.trim() === ""
            ? { what: "The new table needs a name.", advice: "Enter it above." }
            : { what: "A column has no name.", advice: "Enter it above its values." };
    }
    // The table's name is tried before the columns', so it is the one reported if several are too
    // long.
    const tooLong = [name, ...names].find((other) => isCutName(connection.engine, other));
    if (tooLong !== undefined) {
        return { what: `The name ${tooLong} is too long for PostgreSQL.`, advice: "Enter a shorter one." };
    }
    const known = databaseOf(state.connection!, state.database).names;
    // startImport gets its schema from the same function, so the search below looks where the
    // table would be created.
    const schema = schemaOf(state, connection, known);
    // A view blocks the name as well as a table does. Case is ignored for the name, so "Orders"
    // clashes with "orders", but the schema has to match exactly.
    const isThere = known.some(
        (other) =>
            (other.kind === "table" || other.kind === "view") && other.name.toLowerCase() === name.toLowerCase() && other.schema === schema,
    );
    return isThere
        ? { what: `A table named ${name} already exists.`, advice: "Choose it above to add the rows to it, or enter another name." }
        : undefined;
}

/** Returns why nothing can be imported at the moment. `newTable` is the name that a new table would have. */
export function importProblem(
    state: ImportState,
    { seen, columns, table: known }: ImportDraft,
    newTable: string,
): ImportProblem | undefined {
    const { table } = state;
    const connection = connectionOf(state.connection);
    // On MySQL the rows need a database, either from the tab or from the connection itself.
    if (connection?.engine === "mysql" && (state.database ?? connection.database) === undefined) {
        return { what: "Which database should the rows go to?", advice: `Choose it above, in the menu of ${connection.name}.` };
    }
    const names = columns.flatMap(({ column }) => (column ? [column.name] : []));
    // While the file hasn't been looked at, `seen` is undefined and this check is passed over.
    if (seen?.rows === 0) {
        if (seen.form.kind === "xlsx" && seen.sheets!.length > 1) {
            return { what: `The sheet ${seen.form.sheet} has no rows.`, advice: "Choose another one above." };
        }
        return { what: `${nameOfPath(state.file)} has no rows.`, advice: "Choose another file above." };
    }
    if (table !== undefined && known?.length === 0) {
        const { names, isReading, provenance } = databaseOf(state.connection!, state.database);
        // Without a schema in the state, a table of this name in any schema will do.
        const isThere = names.some((other) => other.name === table && (state.schema === undefined || other.schema === state.schema));
        // The table is called gone only once the names have been read and no reading is under way.
        // Until then, its absence proves nothing.
        if (!isThere && !isReading && provenance) {
            return { what: `There is no table ${table} any more.`, advice: "Choose another one above." };
        }
        return { what: `The columns of ${table} aren't known yet.`, advice: "Its database is being read." };
    }
    if (names.length === 0) {
        return { what: "None of the file's columns will be imported.", advice: "Choose below where they go." };
    }
    const doubled = doubledColumn(columns);
    if (doubled !== undefined) {
        return { what: `Two columns of the file go into ${doubled}.`, advice: "Choose a different column for one of them." };
    }
    if (table === undefined) {
        return newTableProblem(newTable, names, state);
    }
    // If the table's columns are undefined, none count as missing.
    const missing = missingColumns(known ?? [], columns);
    return missing.length > 0
        ? { what: `${table} needs a value for ${listed(missing)}.`, advice: "Choose below which column of the file goes there." }
        : undefined;
}
