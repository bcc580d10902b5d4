/*
 * Lets the user choose a database and tick the tables in it that the assistant may know about. The
 * page keeps the place in the tab's state, and the table list follows the names known for that
 * database. Every tick goes through `put`, which stores the complete new choice rather than a
 * difference, and the page shows it once the stored schema changes. Without a stored choice, all
 * tables appear ticked.
 */
import { useEffect, useMemo, useState, type ReactNode } from "react";
import { openAssistant } from "../assistant/openAssistant.ts";
import { connectionOf, useConnection } from "../connections/connectionStore.ts";
import { PlaceButton } from "../connections/PlaceButton.tsx";
import { labelsOf, tableKey } from "../database-clone/cloneState.ts";
import { TableRows } from "../database-clone/TableRows.tsx";
import { changeText } from "../files/fileFacts.ts";
import { databaseOf, followDatabase, metaInfoRequests, useMetaInfoStore } from "../metaInfo/metaInfoStore.ts";
import { FailedNotice } from "../pieces/FailedNotice.tsx";
import { Ring } from "../pieces/Signs.tsx";
import { tell } from "../pieces/toasts.tsx";
import { counted } from "../pieces/shownTimes.ts";
import { setTabSubject } from "../stores/workspaceStore.ts";
import type { TabProps } from "../tabs/tabKind.ts";
import type { SeenSchemaState } from "./openSeenSchema.ts";
import { chooseSeen, isSeenKind, useSeenSchema, type SeenPlace } from "./seenSchemas.ts";
import "../database-clone/databaseClone.css";
import "./seenSchema.css";

/**
 * The hooks all come before the early return for a missing list, as React needs them in the same
 * order in every render.
 */
function Tables({ place }: { place: SeenPlace }): ReactNode {
    const { connection: id, database } = place;
    const connection = useConnection(id);
    const { names, provenance, failure } = useMetaInfoStore(() => databaseOf(id, database));
    const schema = useSeenSchema(place);
    const [typed, type] = useState("");
    const [chosen, choose] = useState<string>();
    // What followDatabase returns serves as the effect's cleanup, so it runs when the place
    // changes or the page goes away.
    useEffect(() => followDatabase(id, database, true), [id, database]);
    // Names of other kinds drop out here, so neither the counts nor the stored choice include
    // them.
    const tables = useMemo(() => names.filter(isSeenKind), [names]);
    const labelOf = useMemo(() => labelsOf(tables), [tables]);
    // The search ignores case and outer spaces, and an empty field matches every table. It looks
    // at the label as shown, not at the bare name.
    const found = tables.filter((table) => labelOf(table).toLowerCase().includes(typed.trim().toLowerCase()));
    // Without provenance there is no list to show yet: either reading it failed, and the user can
    // try again, or it is still under way. A failure that comes while a list is there doesn't
    // replace the list.
    if (!provenance) {
        return failure ? (
            <FailedNotice why={failure.message}>
                <button type="button" className="push-button" data-focus onClick={() => void metaInfoRequests.renew(id, database)}>
                    Try again
                </button>
            </FailedNotice>
        ) : (
            <p className="notice muted" role="status" data-region="content">
                <Ring /> Reading its tables
            </p>
        );
    }
    // With no choice stored, every table counts as seen. Unticking b among a, b and c therefore
    // stores a and c, and the choice is explicit from then on.
    const seen = new Set((schema?.tables ?? tables).map(tableKey));
    // Takes the keys to keep and stores the matching tables in the order of the list. Keys of
    // tables that are no longer in the database match nothing, so they disappear with the next
    // change.
    const put = (keys: ReadonlySet<string>): void =>
        void chooseSeen(
            place,
            tables.filter((table) => keys.has(tableKey(table))).map(({ schema: own, name }) => ({ schema: own, name })),
        );
    // Counted over the current tables, not as `seen.size`, because a stored choice may name tables
    // that are gone.
    const count = tables.filter((table) => seen.has(tableKey(table))).length;
    // Concerns just the rows that the search found, and decides the box above them: with 4 of 10
    // ticked it is undefined, neither on nor off. With no rows found, 0 equals 0 and it is on.
    const ticked = found.filter((table) => seen.has(tableKey(table))).length;
    // Decides the wording only where no choice is stored; a stored choice is described by its
    // count in either case. The tables can be ticked before the connection is open to the
    // assistant.
    const isOpen = connection?.assistant !== undefined;
    return (
        <>
            <p className="sentence" role="status">
                {schema
                    ? `The assistant sees ${count.toLocaleString("en")} of ${counted(tables.length, "table")}.`
                    : isOpen
                      ? "The assistant sees every table."
                      : "The assistant sees none of these tables."}
                <small className="muted">
                    {isOpen
                        ? "Their columns, keys and comments. Its queries can still reach anything its login is allowed to read."
                        : `${connection?.name} isn't open to the assistant. Your choice takes effect once it is.`}
                </small>
            </p>
            <div className="seen-schema-bar">
                <input
                    type="search"
                    className="field"
                    placeholder="Find a table"
                    aria-label="Find a table"
                    value={typed}
                    onChange={({ target }) => type(target.value)}
                />
                <span className="push" />
                {!isOpen && (
                    <button type="button" className="plain-button" onClick={openAssistant}>
                        Open it to the assistant
                    </button>
                )}
                {schema && (
                    <button type="button" className="plain-button" onClick={() => void chooseSeen(place, null)}>
                        Show it all tables
                    </button>
                )}
            </div>
            <div className="clone-tables" data-region="content">
                <TableRows
                    tables={found}
                    chosen={chosen}
                    choose={choose}
                    outcome={({ kind }) => (kind === "table" ? null : <span className="muted">View</span>)}
                    ticks={{
                        allLabel: "All of these",
                        all: ticked === found.length ? true : ticked === 0 ? false : undefined,
                        // Changes the found rows and leaves the others as they are. If a search
                        // shows 3 of 20 tables, clearing the box removes those 3 from the choice
                        // and keeps the ticks on the other 17.
                        tickAll: (on) => {
                            const keys = found.map(tableKey);
                            put(on ? new Set([...seen, ...keys]) : new Set([...seen].filter((key) => !keys.includes(key))));
                        },
                        isTicked: (table) => seen.has(tableKey(table)),
                        // Each change starts from a copy of `seen`, so the set that this render
                        // shows stays as it is.
                        tick: (table, on) =>
                            put(on ? new Set([...seen, tableKey(table)]) : new Set([...seen].filter((key) => key !== tableKey(table)))),
                        label: ({ name }) => `The assistant sees ${name}`,
                    }}
                />
            </div>
            <footer className="script-status">
                <span>
                    {schema?.failure ?? (schema?.writtenAt !== undefined && `Saved as files at ${changeText(schema.writtenAt)}`)}
                    {!schema && "Files for agents are written once you have chosen"}
                </span>
                {schema?.writtenAt !== undefined && (
                    <button
                        type="button"
                        className="status-position"
                        data-hint={schema.folder}
                        onClick={() => {
                            // The folder is also the button's hint, so the path can be read before
                            // it is copied.
                            void navigator.clipboard.writeText(schema.folder);
                            tell("Folder path copied.");
                        }}
                    >
                        Copy the folder's path
                    </button>
                )}
            </footer>
        </>
    );
}

/** The choice of tables in a database that the assistant may know about. */
export default function SeenSchemaPage({ id, state, setState }: TabProps<SeenSchemaState>): ReactNode {
    // The place is missing until one is chosen, and its connection may no longer exist; both cases
    // show the request to choose. The key on Tables is made from the place, so another database
    // starts with an empty search and no chosen row.
    const { place } = state;
    const connection = useConnection(place?.connection);
    return (
        <div className="clone-page">
            <div className="bar" data-region="bar">
                <span className="muted" data-rare>
                    Show the assistant
                </span>
                <PlaceButton
                    place={place}
                    hint="Choose the database"
                    choose={(chosen) => {
                        setState({ place: chosen });
                        // The tab is named after the database, or after the connection if the
                        // place has none. The name is looked up from `chosen`, as `connection`
                        // still belongs to the previous place during this call.
                        setTabSubject(id, `Seen: ${chosen.database ?? connectionOf(chosen.connection)?.name}`);
                    }}
                />
            </div>
            {place && connection ? (
                <Tables key={JSON.stringify(place)} place={place} />
            ) : (
                <p className="notice muted" role="status" data-region="content">
                    Choose the database in the bar above.
                </p>
            )}
        </div>
    );
}
