/*
 * Lets the user declare and remove relations between tables that the database itself doesn't know.
 * A declaration is checked against the open table's columns and the known table names before it is
 * sent. Both ways end by opening the table again, after the request has finished, so that it is
 * read with the changed relations.
 */
import { databaseOf, followDatabase } from "../metaInfo/metaInfoStore.ts";
import type { MenuEntries } from "../pieces/menus.tsx";
import { askValues } from "../pieces/questions.tsx";
import { counted } from "../pieces/shownTimes.ts";
import { tell } from "../pieces/toasts.tsx";
import { openTable } from "./openTables.ts";
import type { TableModel } from "./tableModel.ts";
import { tableRequests } from "./tableRequests.ts";
import type { TableState } from "./tableState.ts";

/**
 * Ignores spaces and empty parts, so "a, ,b" gives "a" and "b".
 */
const columnsOf = (typed: string): string[] =>
    typed
        .split(",")
        .map((name) => name.trim())
        .filter((name) => name !== "");

/** Asks which column refers to which other table, for relations that the database doesn't declare. */
export async function declareRelation(tab: string, state: TableState, model: TableModel): Promise<void> {
    const { connection, database } = state;
    const { schema, name: table } = model.place;
    followDatabase(connection, database, true);
    // Suggests the column of the active cell, or nothing if there is none.
    const column = model.shape.columns[model.columns.order[model.selection.active.column]!]?.name ?? "";
    const answers = await askValues({
        title: `Which rows does ${table} refer to?`,
        text: "The relation is stored on this machine, and the database isn't changed. Separate several columns with commas.",
        stay: "Don't declare it",
        next: "Declare it",
        fields: [
            { name: "columns", label: `Column of ${table}`, value: column },
            { name: "table", label: "Table it refers to", placeholder: "with its schema, if it is another one" },
            { name: "targets", label: "Column there", placeholder: "the same name" },
        ],
    });
    if (!answers) {
        return;
    }
    const columns = columnsOf(answers.get("columns")!);
    const wanted = answers.get("table")!.trim();
    // "dbo.orders" matches in any schema, but a bare "orders" only in the schema of the open
    // table. Views and other kinds don't match.
    const target = databaseOf(connection, database).names.find(
        (other) =>
            other.kind === "table" && (`${other.schema}.${other.name}` === wanted || (other.name === wanted && other.schema === schema)),
    );
    // Finds the first name that the table lacks. The comparison is exact, including upper and
    // lower case.
    const unknown = columns.find((name) => !model.shape.columns.some((other) => other.name === name));
    const targetColumns = columnsOf(answers.get("targets")!);
    if (!target || columns.length === 0 || unknown !== undefined) {
        const what = target ? `${table} has no column "${unknown ?? ""}".` : `There is no table "${wanted}".`;
        tell(`${what} The relation wasn't declared.`, { failed: true });
        return;
    }
    // Columns are paired by position, so two columns can't refer to one. An empty answer passes,
    // since it means the same names.
    if (targetColumns.length > 0 && targetColumns.length !== columns.length) {
        tell(`${counted(columns.length, "column")} can't refer to ${targetColumns.length}. The relation wasn't declared.`, {
            failed: true,
        });
        return;
    }
    // The target columns are always sent in full: if "customer_id" was given without a target, it
    // refers to "customer_id" there.
    await tableRequests.addRelation(connection, database, {
        schema,
        table,
        columns,
        targetSchema: target.schema,
        targetTable: target.name,
        targetColumns: targetColumns.length > 0 ? targetColumns : columns,
    });
    await openTable(tab, state, true);
}

/** Menu entries that remove the relations declared by the user. */
export function removeRelationEntries(tab: string, state: TableState, { shape }: TableModel): MenuEntries {
    // A table that refers to itself can have the same relation in both lists. Using the relation's
    // text as the key leaves one menu entry for it.
    const loose = [
        ...new Map([...shape.references, ...shape.referencedBy].map((relation) => [JSON.stringify(relation), relation])).values(),
    ];
    return loose
        .filter(({ isLoose }) => isLoose)
        .map((relation) => ({
            label: `Forget that ${relation.table}.${relation.columns.join(", ")} refers to ${relation.targetTable}`,
            async run() {
                await tableRequests.removeRelation(state.connection, state.database, relation);
                await openTable(tab, state, true);
            },
        }));
}
