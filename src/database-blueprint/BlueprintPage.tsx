/*
 * Renders the page on which a database is chosen, looked through and written as a blueprint. The
 * tab's state holds the source, the target path and the keys of the tables whose rows are
 * included, and the bar and the table list change it through setState. What was read from the
 * database and how the writing stands come from two hooks that go by the tab's id. Since the
 * writing isn't part of the tab's state, the bar has to drop its outcome when another database is
 * chosen.
 */
import { useState, type ReactNode } from "react";
import { startDatabase } from "../../backend/connections/savedConnection.ts";
import type { SeenDatabase, SeenTable } from "../../backend/database-clone/requests.ts";
import { useConnection } from "../connections/connectionStore.ts";
import { PlaceButton } from "../connections/PlaceButton.tsx";
import { findOrphans, orphansText } from "../database-clone/clonePlan.ts";
import { drawnEngines, tableKey } from "../database-clone/cloneState.ts";
import { lookAt, useSeenDatabase } from "../database-clone/seenDatabases.ts";
import { TableRows } from "../database-clone/TableRows.tsx";
import { chooseFile } from "../files/chooseFile.ts";
import { changeText } from "../files/fileFacts.ts";
import { FailedNotice } from "../pieces/FailedNotice.tsx";
import { Icon } from "../pieces/Icon.tsx";
import { MenuButton } from "../pieces/menus.tsx";
import { Ring, Track } from "../pieces/Signs.tsx";
import { counted } from "../pieces/shownTimes.ts";
import { setTabSubject } from "../stores/workspaceStore.ts";
import type { TabProps } from "../tabs/tabKind.ts";
import { hintOf } from "../workspace/commands.ts";
import { blueprintName, type BlueprintState } from "./blueprintState.ts";
import { forgetWriting, useWriting, writeBlueprint, writingOf, type Writing } from "./writings.ts";
import "../database-clone/databaseClone.css";
import { keepFree } from "../pieces/toasts.tsx";

/** Asks where to save the blueprint. A blueprint in a folder is identified by its manifest. */
async function choosePath(state: BlueprintState, isArchive: boolean, subject: string): Promise<string | undefined> {
    // `near` is passed only if a path was chosen before. The result is undefined if the user picks
    // nothing.
    const chosen = await chooseFile({
        title: isArchive ? "Write the blueprint into one archive" : "Write the blueprint into a folder",
        verb: "Write",
        newName: isArchive ? `${subject}.zip` : "blueprint.json",
        ...(state.path !== undefined && { near: state.path }),
    });
    return chosen?.path;
}

function BlueprintBar({ id, state, setState }: TabProps<BlueprintState>): ReactNode {
    const source = useConnection(state.source?.connection);
    // The name proposed for an archive: the chosen database, else the one the connection starts
    // with, else the connection's name. For a database named shop, it is "shop.zip".
    const subject = state.source?.database ?? (source && startDatabase(source)) ?? source?.name ?? "database";
    const choose = async (isArchive: boolean): Promise<void> => {
        const path = await choosePath(state, isArchive, subject);
        // Without a choice, the earlier path stays.
        if (path !== undefined) {
            setState({ ...state, path });
        }
    };
    // A path that ends in ".zip" is shown with the sign of a file, and any other, even a missing
    // one, with that of a folder.
    return (
        <div className="bar clone-bar" data-region="bar">
            <span className="muted" data-rare>
                Write
            </span>
            <PlaceButton
                place={state.source}
                hint="Choose the database"
                choose={(place) => {
                    // The ticked keys belong to the tables of the previous database, so they are
                    // emptied. The path is kept.
                    setState({ path: state.path, source: place, withRows: [] });
                    // A defined `share` means that a writing is under way. It isn't forgotten,
                    // since its progress and its cancel button are still needed.
                    if (writingOf(id).share === undefined) {
                        // The outcome belongs to the previous database.
                        forgetWriting(id);
                    }
                    // The tab is named after the database, or "Blueprint" if the place has none.
                    setTabSubject(id, place.database ?? "Blueprint");
                }}
            />
            <span className="muted">into</span>
            <MenuButton
                entries={() => [
                    { label: "A folder, for version control…", icon: "folder", run: () => void choose(false) },
                    { label: "One archive…", icon: "file", run: () => void choose(true) },
                ]}
            >
                <button type="button" className="connection" data-hint={state.path ?? "Choose where the files go"}>
                    <Icon name={state.path?.endsWith(".zip") ? "file" : "folder"} />
                    <span>{state.path === undefined ? "Choose a place" : blueprintName(state.path)}</span>
                    <Icon name="choose" />
                </button>
            </MenuButton>
        </div>
    );
}

function Standing({ writing }: { writing: Writing }): ReactNode {
    // The path comes from the writing and not from the tab's state, so the sentence still names
    // the right place after the user has chosen another target.
    const { share, written, path, failure } = writing;
    // Progress goes before any outcome, so while a writing is under way, neither a failure nor a
    // file count is shown.
    if (share !== undefined) {
        return (
            <>
                <p className="sentence" role="status">
                    Writing the blueprint.
                </p>
                <Track share={share} label="How much of the blueprint has been written" />
            </>
        );
    }
    // Checked before `written`, so a writing that failed is never presented as complete.
    if (failure !== undefined) {
        return (
            <p className="sentence" role="alert">
                <span className="failed">The blueprint is incomplete.</span> {failure}
            </p>
        );
    }
    // Before the first writing there is nothing to report.
    return written ? (
        <p className="sentence" role="status">
            {counted(written.files, "file")} {written.files === 1 ? "is" : "are"} in {blueprintName(path ?? "")}.
            <small className="muted">The same schema and rows always produce the same files, so every difference is a real change.</small>
        </p>
    ) : null;
}

function Tables({ state, setState, seen }: TabProps<BlueprintState> & { seen: SeenDatabase }): ReactNode {
    const { tables } = seen;
    const [chosen, choose] = useState<string>();
    // The boxes for ticking appear only if the connection still exists and drawnEngines has its
    // engine. Otherwise the same tables are listed without them.
    const source = useConnection(state.source?.connection);
    // A set for quick lookups while the rows are drawn. The state itself keeps an array, which
    // `put` restores from whatever keys it is given.
    const withRows = new Set(state.withRows);
    const put = (keys: Iterable<string>): void => setState({ ...state, withRows: [...keys] });
    // Counts the tables that are really there and not the stored keys, which may include a table
    // that has since been dropped. Of 3 tables, 3 ticked ones make `all` true, none makes it
    // false, and 1 or 2 leave it undefined.
    const ticked = tables.filter((table) => withRows.has(tableKey(table))).length;
    return (
        <TableRows
            tables={tables}
            chosen={chosen}
            choose={choose}
            heading="In the blueprint"
            outcome={(table) => (withRows.has(tableKey(table)) ? "With its rows" : null)}
            {...(source
                && drawnEngines.has(source.engine) && {
                    ticks: {
                        all: ticked === tables.length ? true : ticked === 0 ? false : undefined,
                        // Clearing empties the whole list, including keys that no longer have a
                        // table here.
                        tickAll: (on) => put(on ? tables.map(tableKey) : []),
                        isTicked: (table) => withRows.has(tableKey(table)),
                        // With a and b ticked, ticking c stores a, b and c, and then unticking a
                        // stores b and c.
                        tick: (table, on) =>
                            put(on ? [...withRows, tableKey(table)] : [...withRows].filter((other) => other !== tableKey(table))),
                        label: ({ name }) => `Write the rows of ${name}, too`,
                    },
                })}
        />
    );
}

/** Says which foreign key couldn't be created from the blueprint, because the rows that others refer to aren't part of it. */
function orphansIn(tables: readonly SeenTable[], withRows: readonly string[]): string[] {
    const taken = new Set(withRows);
    // The tables that are written without rows. If only b of a, b and c is ticked, these are a and
    // c.
    const empty = tables.map(tableKey).filter((key) => !taken.has(key));
    // Uses the check that cloning has, with the tables above entered as "structure". Those with
    // rows have no entry.
    const orphans = findOrphans({ takes: Object.fromEntries(empty.map((key) => [key, "structure"])) }, tables);
    // At most one sentence, in an array so that the page can spread it into its list of notes.
    return orphans ? [`${orphansText(orphans, tables)}. Without these rows, the foreign key can't be created.`] : [];
}

/** Shows a database before and after it is written as a blueprint. */
export default function BlueprintPage(props: TabProps<BlueprintState>): ReactNode {
    const { id, state } = props;
    const { path, withRows } = state;
    // The connection may have been removed.
    const source = useConnection(state.source?.connection) && state.source;
    // The button for another try asserts that `source` is set, so it counts on a failure being
    // reported only while there is one.
    const { database, failure } = useSeenDatabase(id, source);
    // As long as `cancel` is set, the panel offers it in place of the button that writes, so that
    // button can't start a second writing meanwhile.
    const writing = useWriting(id);
    // Once a blueprint has been written, its own list of what is missing replaces the one from
    // reading the database, even if it is empty. The orphans are worked out anew from the present
    // ticks, so their note goes away as soon as the needed rows are included. The texts also serve
    // as React keys in the list.
    const missing = [...(writing.written?.missing ?? database?.missing ?? []), ...orphansIn(database?.tables ?? [], withRows)];
    // A failure is shown even if a database is at hand. Without either, the notice depends on the
    // source: with one, its tables are being read, and without one, the user is asked to choose.
    return (
        <div className="clone-page">
            <BlueprintBar {...props} />
            {failure !== undefined ? (
                <FailedNotice why={failure}>
                    <button type="button" className="push-button" data-focus onClick={() => void lookAt(id, source!, true)}>
                        Try again
                    </button>
                </FailedNotice>
            ) : !database ? (
                <p className="notice muted" role="status" data-region="content">
                    {source ? (
                        <>
                            <Ring /> Reading its tables
                        </>
                    ) : (
                        "Choose the database in the bar above."
                    )}
                </p>
            ) : (
                <>
                    <Standing writing={writing} />
                    {missing.length > 0 && (
                        <ul className="clone-notes" aria-label="What is missing in the blueprint">
                            {missing.map((text) => (
                                <li key={text}>{text}</li>
                            ))}
                        </ul>
                    )}
                    <div className="clone-tables" data-region="content">
                        <Tables {...props} seen={database} />
                    </div>
                    <section ref={keepFree} className="panel" data-region="panel" aria-label="The blueprint">
                        <div className="panel-head">
                            <h2>A file for each object</h2>
                            <small>
                                {withRows.length === 0
                                    ? "without rows: tick the tables that need theirs"
                                    : `with the rows of ${counted(withRows.length, "table")}`}
                            </small>
                            <span className="push" />
                            {writing.cancel ? (
                                <button
                                    type="button"
                                    className="plain-button"
                                    data-hint={hintOf("cancelBlueprint")}
                                    onClick={writing.cancel}
                                >
                                    Cancel
                                </button>
                            ) : (
                                <button
                                    type="button"
                                    className="push-button"
                                    disabled={path === undefined}
                                    data-hint={path === undefined ? "Choose in the bar where the files go" : hintOf("writeBlueprint")}
                                    onClick={() => void writeBlueprint(id, state)}
                                >
                                    {path === undefined ? "Write the blueprint" : `Write to ${blueprintName(path)}`}
                                </button>
                            )}
                        </div>
                    </section>
                    <footer className="script-status">
                        <span>{counted(database.tables.length, "table")}</span>
                        <span className="status-position">Read at {changeText(database.at)}</span>
                    </footer>
                </>
            )}
        </div>
    );
}
