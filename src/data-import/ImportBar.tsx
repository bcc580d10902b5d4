/*
 * Draws the bar where the user picks the file, the database and the table for an import. Every
 * control writes a new ImportState through setState. Changes of place or table go through one
 * function, which also decides whether the column choices keep their targets, while the schema and
 * name of a new table are set directly. The tables on offer are read from the store of database
 * names, which the bar asks to follow the chosen database.
 */
import { useEffect, useMemo, type ReactNode } from "react";
import { useConnection } from "../connections/connectionStore.ts";
import { PlaceButton } from "../connections/PlaceButton.tsx";
import { nameOfPath } from "../files/paths.ts";
import { databaseOf, followDatabase, useMetaInfoStore } from "../metaInfo/metaInfoStore.ts";
import { Icon } from "../pieces/Icon.tsx";
import type { TabProps } from "../tabs/tabKind.ts";
import { hintOf } from "../workspace/commands.ts";
import { storedName } from "../table-designer/writtenNames.ts";
import { chooseImportFile } from "./chooseImportFile.ts";
import type { ImportState } from "./importState.ts";
import { newTableName, schemaOf } from "./importTarget.ts";

/** Names chosen for new columns don't apply to an existing table, nor the other way round. */
const withoutNames = (columns: ImportState["columns"]): ImportState["columns"] =>
    Object.fromEntries(Object.entries(columns).map(([from, choice]) => [from, { ...choice, into: undefined }]));

/**
 * Schema and table are cleared before the new target is applied, so a target that doesn't name
 * them means a new table. Column names survive only if the target was a new table before and still
 * is. Going from "orders" to a new table, for example, resets into for each column but keeps the
 * other choices, such as types.
 */
const withTarget = (state: ImportState, target: Pick<ImportState, "connection" | "database" | "schema" | "table">): ImportState => ({
    ...state,
    schema: undefined,
    table: undefined,
    ...target,
    columns: state.table === undefined && target.table === undefined ? state.columns : withoutNames(state.columns),
});

/** Chooses an existing table, or the name of a new one. */
function Target({ state, setState }: TabProps<ImportState>): ReactNode {
    const connection = useConnection(state.connection);
    // Called only to draw again when the store changes. Its result isn't used, as databaseOf
    // returns the names below.
    useMetaInfoStore();
    const { names, isReading } = databaseOf(state.connection ?? "", state.database);
    // The positions in this sorted list are the values of the options, so the select and its
    // handler must use the same list.
    const tables = useMemo(
        () =>
            names
                .filter(({ kind }) => kind === "table")
                .toSorted((one, other) => one.name.localeCompare(other.name) || one.schema.localeCompare(other.schema)),
        [names],
    );
    // Comes after the hooks, because React needs them to run in the same order each time.
    if (!connection) {
        return null;
    }
    // Combines the listed schemas with those of the tables, since either may contain some that the
    // other lacks. The set removes duplicates, and empty names are dropped.
    const schemas = [
        ...new Set([...names.filter(({ kind }) => kind === "schema").map(({ name }) => name), ...tables.map(({ schema }) => schema)]),
    ]
        .filter((schema) => schema !== "")
        .toSorted();
    // With a single schema, there is nothing to choose and no need to show it before the table
    // names.
    const hasSchemas = schemas.length > 1;
    const schema = schemaOf(state, connection, names);
    // Without a schema in the state, the first table with the name counts. The result is -1 if the
    // table isn't in the list, for instance while names are still being read; an extra option with
    // that value then shows the stored name.
    const chosen = tables.findIndex((table) => table.name === state.table && (state.schema === undefined || table.schema === state.schema));
    return (
        <>
            <select
                className="field"
                aria-label="Table"
                data-hint={hintOf("readTables")}
                value={state.table === undefined ? "new" : chosen}
                onChange={({ target }) => {
                    // "new" turns into NaN, for which the list has no entry, so the table is
                    // undefined and the target becomes a new table.
                    const table = tables[Number(target.value)];
                    const { connection, database } = state;
                    setState(withTarget(state, { connection, database, ...(table && { schema: table.schema, table: table.name }) }));
                }}
            >
                <option value="new">New table</option>
                {state.table !== undefined && chosen < 0 && <option value={-1}>{state.table}</option>}
                {tables.map((table, at) => (
                    <option key={`${table.schema}.${table.name}`} value={at}>
                        {hasSchemas && table.schema !== "" ? `${table.schema}.${table.name}` : table.name}
                    </option>
                ))}
                {isReading && tables.length === 0 && <option disabled>Reading its tables…</option>}
            </select>
            {state.table === undefined && (
                <>
                    {hasSchemas && (
                        <select
                            className="field"
                            aria-label="Schema of the new table"
                            value={schema}
                            onChange={({ target }) => setState({ ...state, schema: target.value })}
                        >
                            {(schemas.includes(schema) ? schemas : [schema, ...schemas]).map((name) => (
                                <option key={name}>{name}</option>
                            ))}
                        </select>
                    )}
                    <input
                        className="field"
                        aria-label="Name of the new table"
                        spellCheck={false}
                        value={newTableName(state, connection.engine)}
                        onChange={({ target }) => setState({ ...state, newName: target.value })}
                        onBlur={({ target }) => {
                            // The name is put into its stored form only when the user leaves the
                            // field, and the state is changed only if that makes a difference.
                            const newName = storedName(connection.engine, target.value);
                            if (newName !== target.value) {
                                setState({ ...state, newName });
                            }
                        }}
                    />
                </>
            )}
        </>
    );
}

/** Shows the file and the table that receives its rows. */
export function ImportBar(props: TabProps<ImportState>): ReactNode {
    const { id, state, setState } = props;
    const { connection, database, file } = state;
    // Runs again only when the connection or database changes, not on each change of file, table
    // or columns. Without a connection, there is nothing to follow.
    useEffect(() => {
        if (connection !== undefined) {
            followDatabase(connection, database, true);
        }
    }, [connection, database]);
    return (
        <div className="bar import-bar" data-region="bar">
            <span className="muted" data-rare>
                Import
            </span>
            <button
                type="button"
                className="connection"
                data-hint={file === "" ? "Choose a file" : `${file}. Choose another file`}
                onClick={() => void chooseImportFile(id, state)}
            >
                <Icon name="file" />
                <span>{file === "" ? "a file" : nameOfPath(file)}</span>
            </button>
            <span className="muted">into</span>
            <PlaceButton
                place={connection === undefined ? undefined : { connection, ...(database !== undefined && { database }) }}
                hint="Change where the rows go"
                writes
                choose={(place) => setState(withTarget(state, { database: undefined, ...place }))}
            />
            <Target {...props} />
        </div>
    );
}
