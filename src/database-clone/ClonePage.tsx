/*
 * Sets up the clone of a database in one tab, then hands that tab over to a progress dialog. Every
 * choice is kept in the tab's `CloneState`: the bar writes the source, the server and the name,
 * while the table list writes what is taken of each table and whether rights are included. Once a
 * source is set, `useSeenDatabase` delivers its tables or a failure, and the list, totals and
 * messages are derived again from state and tables on each render. `startClone` gets the tab's id
 * and state, and as soon as `useClone` returns something for that id, the dialog replaces the
 * whole page.
 */
import { useState, type ReactNode } from "react";
import type { SeenDatabase, SeenTable } from "../../backend/database-clone/requests.ts";
import { useConnection } from "../connections/connectionStore.ts";
import { PlaceButton } from "../connections/PlaceButton.tsx";
import { chooseFile } from "../files/chooseFile.ts";
import { changeText, sizeText } from "../files/fileFacts.ts";
import { nameOfPath } from "../files/paths.ts";
import { useMetaInfoStore } from "../metaInfo/metaInfoStore.ts";
import { FailedNotice } from "../pieces/FailedNotice.tsx";
import { Icon } from "../pieces/Icon.tsx";
import { Ring } from "../pieces/Signs.tsx";
import { counted } from "../pieces/shownTimes.ts";
import { setTabSubject } from "../stores/workspaceStore.ts";
import type { TabProps } from "../tabs/tabKind.ts";
import { hintOf } from "../workspace/commands.ts";
import { keepFree } from "../pieces/toasts.tsx";
import { CloneDatabaseProgressDialog } from "./CloneDatabaseProgressDialog.tsx";
import { copyName, findOrphans, serverOf, takeOf, whyNotClone } from "./clonePlan.ts";
import { startClone, useClone } from "./cloneRuns.ts";
import { enginesWithRights, labelsOf, tableKey, type CloneState } from "./cloneState.ts";
import { lookAt, useSeenDatabase } from "./seenDatabases.ts";
import { TableRows } from "./TableRows.tsx";
import "./databaseClone.css";

/** Source, target and name of the copy. */
function CloneBar({ id, state, setState }: TabProps<CloneState>): ReactNode {
    // Undefined without a source or when its connection is gone. Neither of the two engine blocks
    // below is drawn then, so only the button that chooses the database remains.
    const source = useConnection(state.source?.connection);
    const name = copyName(state);
    // Shared by the text field and the file dialog. For SQLite the name is the path of the chosen
    // file, so the state keeps it in full, while the tab's subject gets only what `nameOfPath`
    // makes of it.
    const rename = (next: string): void => {
        setState({ ...state, name: next });
        setTabSubject(id, nameOfPath(next));
    };
    // SQLite clones into a file, so it gets a file dialog instead of a server and a name field.
    // Closing that dialog without a choice yields nothing, and the previous name stays.
    return (
        <div className="bar clone-bar" data-region="bar">
            <span className="muted" data-rare>
                Clone
            </span>
            <PlaceButton
                place={state.source}
                hint="Choose the database to clone"
                choose={(place) => {
                    // Built from scratch instead of spread from `state`: server, name and takes
                    // belong to the previous database and must not carry over to another one. Only
                    // the wish for rights survives the change.
                    const next: CloneState = { source: place, takes: {}, withRights: state.withRights };
                    setState(next);
                    // Uses `next`, because `state` still holds the previous source until the next
                    // render.
                    setTabSubject(id, nameOfPath(copyName(next)));
                }}
            />
            {source && source.engine !== "sqlite" && (
                <>
                    <span className="muted">to</span>
                    <PlaceButton
                        place={{ connection: serverOf(state)! }}
                        hint="Choose the server that gets the copy"
                        serversOf={source.engine}
                        choose={({ connection }) => setState({ ...state, server: connection })}
                    />
                    <span className="muted">as</span>
                    <input
                        className="field"
                        aria-label="Name of the copy"
                        spellCheck={false}
                        value={name}
                        onChange={({ target }) => rename(target.value)}
                    />
                </>
            )}
            {source?.engine === "sqlite" && (
                <>
                    <span className="muted">to</span>
                    <button
                        type="button"
                        className="connection"
                        data-hint={`${name}. Choose another file`}
                        onClick={() =>
                            void chooseFile({ title: "Clone into a file", verb: "Save", newName: nameOfPath(name), near: name }).then(
                                (chosen) => chosen && rename(chosen.path),
                            )
                        }
                    >
                        <Icon name="file" />
                        <span>{nameOfPath(name)}</span>
                        <Icon name="choose" />
                    </button>
                </>
            )}
        </div>
    );
}

/**
 * Tables of unknown size count as 0, so sizes of 100, unknown and 50 bytes add up to 150. A sum of
 * 0 can therefore mean that no size is known, which is why both places that show a sum hide it at
 * 0.
 */
const sumOf = (tables: readonly SeenTable[]): number => tables.reduce((sum, { bytes = 0 }) => sum + bytes, 0);

/**
 * Shows the tables and the panel that starts the clone. It keeps only the chosen row itself;
 * whatever affects the copy goes through `setState`, so it reaches `startClone` with the state. It
 * must be rendered only while the source's connection exists, which `ClonePage` checks first.
 */
function Choice({ id, state, setState, seen }: TabProps<CloneState> & { seen: SeenDatabase }): ReactNode {
    const { tables, at } = seen;
    // Both lists are shown as one, and the list disappears when both are empty.
    const missing = [...seen.missing, ...seen.warnings];
    const [chosen, choose] = useState<string>();
    // The list of the server's databases shows which names are available.
    useMetaInfoStore();
    // Can't be undefined here, because `ClonePage` renders this component only when the same
    // lookup succeeded.
    const source = useConnection(state.source?.connection)!;
    const server = useConnection(serverOf(state));
    const isFile = source.engine === "sqlite";
    // A subset of `taken`, which also contains the tables that are copied empty. Of 10 tables with
    // 2 as structure and 1 left out, `taken` has 9 and `withRows` has 7. The heading says "all"
    // when both counts are equal.
    const withRows = tables.filter((table) => takeOf(state, table) === "rows");
    const taken = tables.filter((table) => takeOf(state, table) !== "nothing");
    // Undefined means that the clone can start. Otherwise the text disables the button and appears
    // twice, as the message in the panel and as the button's hint.
    const why = whyNotClone(state, tables);
    const labelOf = labelsOf(tables);
    // Only used inside the message of `why`, where it adds a link that sets the orphan's table to
    // structure.
    const orphans = findOrphans(state, tables);
    // Changes what is taken of some tables and leaves the others alone. "rows" is stored as no
    // entry at all, so the old entries have to be filtered out first. With `{ a: "structure", b:
    // "nothing" }`, putting b to "rows" leaves `{ a: "structure" }`, and putting it to "structure"
    // keeps both keys.
    const put = (some: readonly SeenTable[], take: "rows" | "structure" | "nothing"): void => {
        const keys = new Set(some.map(tableKey));
        const others = Object.entries(state.takes).filter(([key]) => !keys.has(key));
        setState({
            ...state,
            takes: Object.fromEntries(take === "rows" ? others : [...others, ...[...keys].map((key) => [key, take] as const)]),
        });
    };
    // Fills the last column. Tables copied with their rows need no remark. The links move between
    // "structure" and "nothing" only; getting the rows back is up to the tick box or the Delete
    // key.
    const outcome = (table: SeenTable): ReactNode => {
        switch (takeOf(state, table)) {
            case "rows":
                return null;
            case "structure":
                return (
                    <>
                        Stays empty
                        <button type="button" className="link" onClick={() => put([table], "nothing")}>
                            Leave it out
                        </button>
                    </>
                );
            case "nothing":
                return (
                    <>
                        <span className="muted">Left out</span>
                        <button type="button" className="link" onClick={() => put([table], "structure")}>
                            Include it
                        </button>
                    </>
                );
        }
    };
    // Counts only tables whose rows are copied, unlike the footer, which adds up all tables of the
    // source.
    const size = sumOf(withRows);
    // The button names the file for SQLite and the server for other engines. The server's
    // connection may be missing, hence the optional access.
    const where = isFile ? nameOfPath(copyName(state)) : server?.name;
    return (
        <>
            <div className="clone-tables" data-region="content">
                <TableRows
                    tables={tables}
                    chosen={chosen}
                    choose={choose}
                    heading={`In ${nameOfPath(copyName(state))}`}
                    outcome={outcome}
                    ticks={{
                        all: withRows.length === tables.length ? true : withRows.length === 0 ? false : undefined,
                        // Unticking keeps the structure of all tables, including those that were
                        // left out before.
                        tickAll: (on) => put(tables, on ? "rows" : "structure"),
                        isTicked: (table) => takeOf(state, table) === "rows",
                        tick: (table, on) => put([table], on ? "rows" : "structure"),
                        label: (table) => `Copy the rows of ${labelOf(table)}`,
                    }}
                    press={(table, key) => {
                        if (key === "Delete") {
                            // Toggles between "nothing" and "rows". A table that was to stay empty
                            // is left out by the first press and comes back with its rows by the
                            // second.
                            put([table], takeOf(state, table) === "nothing" ? "rows" : "nothing");
                        }
                        // Tells `TableRows` that the key was handled, so that it suppresses the
                        // browser's default action.
                        return key === "Delete";
                    }}
                />
            </div>
            {missing.length > 0 && (
                <ul className="clone-notes" aria-label="What will be different in the copy">
                    {missing.map((text) => (
                        <li key={text}>{text}</li>
                    ))}
                </ul>
            )}
            <section ref={keepFree} className="panel" data-region="panel" aria-label="The clone">
                {why !== undefined && (
                    <p className="clone-problem" role="status">
                        {why}.{" "}
                        {orphans && (
                            <button type="button" className="link" onClick={() => put([orphans.table], "structure")}>
                                Leave both empty
                            </button>
                        )}
                    </p>
                )}
                <div className="panel-head">
                    <h2>
                        {counted(taken.length, "table")}, {withRows.length === taken.length ? "all" : withRows.length.toLocaleString("en")}{" "}
                        with their rows
                    </h2>
                    <small>{size > 0 && `${sizeText(size)}, `}with keys, indexes, sequences and comments</small>
                    <span className="push" />
                    {enginesWithRights.has(source.engine) && (
                        <label className="check">
                            <input
                                type="checkbox"
                                checked={state.withRights}
                                onChange={({ target }) => setState({ ...state, withRights: target.checked })}
                            />
                            Include rights
                        </label>
                    )}
                    <button
                        type="button"
                        className="push-button"
                        disabled={why !== undefined}
                        data-hint={why ?? hintOf("startClone")}
                        onClick={() => void startClone(id, state)}
                    >
                        Clone to {where}
                    </button>
                </div>
            </section>
            <footer className="script-status">
                <span>{sumOf(tables) > 0 && `${state.source!.database ?? source.name} holds ${sizeText(sumOf(tables))}`}</span>
                <span className="status-position">Read at {changeText(at)}</span>
            </footer>
        </>
    );
}

/**
 * Decides what the tab shows. A clone comes first, then a failure, then the tables, and last a
 * notice that either reports the reading or asks for a database. With a removed connection
 * `source` is undefined although the state still has one, so the page asks for a database again.
 */
export default function ClonePage(props: TabProps<CloneState>): ReactNode {
    const { id, state } = props;
    // The connection may have been removed.
    const source = useConnection(state.source?.connection) && state.source;
    const clone = useClone(id);
    // Gets no source while a clone is shown. The hook itself must still run before the early
    // return below, because React needs the same hooks in the same order on every render.
    const { database, failure } = useSeenDatabase(id, clone ? undefined : source);
    if (clone) {
        return <CloneDatabaseProgressDialog id={id} shown={clone} />;
    }
    return (
        <div className="clone-page">
            <CloneBar {...props} />
            {failure !== undefined ? (
                <FailedNotice why={failure}>
                    <button type="button" className="push-button" data-focus onClick={() => void lookAt(id, source!, true)}>
                        Try again
                    </button>
                </FailedNotice>
            ) : database && source ? (
                <Choice {...props} seen={database} />
            ) : (
                <p className="notice muted" role="status" data-region="content">
                    {source ? (
                        <>
                            <Ring /> Reading its tables
                        </>
                    ) : (
                        "Choose the database to clone in the bar above. Oracle databases can't be cloned."
                    )}
                </p>
            )}
        </div>
    );
}
