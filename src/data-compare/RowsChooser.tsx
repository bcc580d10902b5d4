/*
 * Supplies the tables and views of a database, and a field with which one of them or a query is
 * chosen as the rows to compare. The hook useRowSets follows the database in the metaInfo store
 * and filters its names; RowsChooser turns these into finder entries. The chosen rows belong to
 * the caller: each choice and each edit of the query is passed to choose, and only whether the
 * finder is open is kept here.
 */
import { useEffect, useState, type ReactNode } from "react";
import type { ComparePlace, RowSet } from "../../backend/data-compare/compareTypes.ts";
import type { ObjectName } from "../../backend/metaInfo/schemaModel.ts";
import { databaseOf, followDatabase, useMetaInfoStore } from "../metaInfo/metaInfoStore.ts";
import { FinderDialog, FinderList, type FinderEntry } from "../pieces/FinderDialog.tsx";
import { Icon } from "../pieces/Icon.tsx";
import { isChosen, rowsName } from "./compareState.ts";

const isTable = ({ kind }: ObjectName): boolean => kind === "table";
const hasRows = (object: ObjectName): boolean => isTable(object) || object.kind === "view" || object.kind === "materialized view";

/** The known tables and views of a database. */
export function useRowSets(place: ComparePlace | undefined): {
    tables: ObjectName[];
    all: ObjectName[];
    isReading: boolean;
    failure?: string;
} {
    // Without a place the connection is an empty string, for which the effect follows nothing.
    // Callers can therefore use this hook before a database is chosen.
    const { connection = "", database } = place ?? {};
    useEffect(() => {
        if (connection !== "") {
            followDatabase(connection, database, true);
        }
    }, [connection, database]);
    // The result isn't needed. The call makes the component render again when the store changes,
    // so that databaseOf is read anew.
    useMetaInfoStore();
    const { names, isReading, failure, provenance } = databaseOf(connection, database);
    const all = names.filter(hasRows);
    // Once there is a provenance, a further reading no longer counts as reading, so the list of
    // names isn't replaced by a progress message meanwhile.
    return { tables: all.filter(isTable), all, isReading: isReading && !provenance, ...(failure && { failure: failure.message }) };
}

interface Props {
    /** For example "Rows that may be changed". */
    label: string;
    place: ComparePlace | undefined;
    rows: RowSet;
    choose: (rows: RowSet) => void;
}

/** Lets the user choose a table or view, or enter a query. */
export function RowsChooser({ label, place, rows, choose }: Props): ReactNode {
    const { all, isReading, failure } = useRowSets(place);
    const [isFinding, setFinding] = useState(false);
    // The id of a table or view contains at least the dot, so it can't clash with the empty id of
    // the query entry.
    const entries = (): FinderEntry[] => [
        ...all.map(({ kind, schema, name }) => ({
            id: `${schema}.${name}`,
            label: rowsName({ schema, name }),
            icon: kind === "table" ? ("table" as const) : ("view" as const),
            // The kind only picks the icon. What is passed on is a row set of schema and name,
            // which also replaces a query entered before.
            run: () => choose({ schema, name }),
        })),
        { id: "", label: "The rows of a query", icon: "script", run: () => choose({ query: "" }) },
    ];
    return (
        <div className="rows-chooser">
            <button type="button" className="field" aria-label={label} disabled={!place} onClick={() => setFinding(true)}>
                <Icon name={"query" in rows ? "script" : "table"} />
                <span>{isChosen(rows) || "query" in rows ? rowsName(rows) : isReading ? "Reading its tables…" : "Choose a table"}</span>
                <Icon name="choose" />
            </button>
            {failure !== undefined && <small className="failed">{failure}</small>}
            {"query" in rows && (
                <textarea
                    className="field"
                    aria-label={`${label}: query`}
                    placeholder="select …"
                    spellCheck={false}
                    autoFocus={rows.query === ""}
                    defaultValue={rows.query}
                    // Updated at each key press, because F5 can start the comparison while the field still has the focus.
                    onChange={({ target }) => choose({ query: target.value })}
                />
            )}
            {isFinding && (
                <FinderDialog close={() => setFinding(false)}>
                    {(run) => <FinderList label={label} hint="Find a table or view" entries={entries} choose={run} />}
                </FinderDialog>
            )}
        </div>
    );
}
