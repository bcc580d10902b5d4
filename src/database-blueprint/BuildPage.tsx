/*
 * Lets the user create a database from a blueprint in one tab. BuildPage reads the blueprint at
 * the tab's path and shows a waiting notice, a failure, or Choice, which holds the settings and
 * the list of scripts. Choice keeps the name and server in the tab's state and works out a single
 * reason why creation can't start yet. Starting registers a clone under the tab's id, and from
 * then on BuildPage shows the progress page for that clone instead. The scripts can be opened in
 * tabs of their own beforehand, which runs nothing.
 */
import { useEffect, useState, type ReactNode } from "react";
import type { SeenBlueprint } from "../../backend/database-blueprint/requests.ts";
import { engines } from "../../language/engines.ts";
import { useConnection, useConnectionStore } from "../connections/connectionStore.ts";
import { PlaceButton } from "../connections/PlaceButton.tsx";
import { CloneDatabaseProgressDialog } from "../database-clone/CloneDatabaseProgressDialog.tsx";
import { cloneRequests } from "../database-clone/cloneRequests.ts";
import { useClone } from "../database-clone/cloneRuns.ts";
import { drawnEngines } from "../database-clone/cloneState.ts";
import { chooseFile } from "../files/chooseFile.ts";
import { nameOfPath } from "../files/paths.ts";
import { listDatabases, useMetaInfoStore } from "../metaInfo/metaInfoStore.ts";
import { FailedNotice } from "../pieces/FailedNotice.tsx";
import { Icon } from "../pieces/Icon.tsx";
import { Ring } from "../pieces/Signs.tsx";
import { keepFree, tell } from "../pieces/toasts.tsx";
import { counted } from "../pieces/shownTimes.ts";
import { openTab, renameTab, writeTabText } from "../stores/workspaceStore.ts";
import type { TabProps } from "../tabs/tabKind.ts";
import { blueprintName, type BuildState } from "./blueprintState.ts";
import { blueprintRequests } from "./blueprintRequests.ts";
import { buildFromBlueprint } from "./openBlueprint.ts";
import "../database-clone/databaseClone.css";
import "./databaseBlueprint.css";

/** Lets users read a script before they run it. */
async function showScript({ path }: BuildState, { engine }: SeenBlueprint, script: string): Promise<void> {
    // Nobody awaits this function, since the click handler discards its promise, so a failure has
    // to be reported here or it would be lost.
    try {
        // The text is fetched before a tab is opened, so a script that can't be read leaves no
        // empty tab behind.
        const text = await blueprintRequests.script(path, script);
        // The blueprint's engine decides the language of the tab, because the scripts are written
        // for that engine.
        const tab = openTab("script", "Script", { language: engines[engine].language });
        writeTabText(tab, () => text);
        renameTab(tab, nameOfPath(script));
    } catch (error) {
        tell((error as Error).message, { failed: true });
    }
}

/**
 * The settings before the start. Edits go through setState into the tab's BuildState, while the
 * values in use are derived on each render from that state, the saved connections and the
 * blueprint. A default is therefore never stored until the user changes it.
 */
function Choice({ id, state, setState, seen }: TabProps<BuildState> & { seen: SeenBlueprint }): ReactNode {
    const { engine, scripts } = seen;
    const { connections } = useConnectionStore();
    // A SQLite database is a file, so there is no server to choose and the name holds the path of
    // the new file.
    const isFile = engine === "sqlite";
    // Creating a database writes to the server, so read-only connections and those of another
    // engine are left out.
    const able = connections.filter((connection) => connection.engine === engine && !connection.readOnly);
    // A stored server counts only while it is among the able ones. Otherwise a sole candidate is
    // taken without asking: with one able server it is used at once, with two the result is
    // undefined and the user has to choose.
    const server = able.find((connection) => connection.id === state.server) ?? (able.length === 1 ? able[0] : undefined);
    const lists = useMetaInfoStore((known) => known.lists);
    const list = server && lists.get(server.id);
    // Only a missing name gets the default, so a field the user has emptied stays empty. For
    // /data/shop.zip the default is "shop", and for /data/shop/blueprint.json it is "shop" as
    // well. A new file has no default and must be chosen.
    const name = state.name ?? (isFile ? "" : blueprintName(state.path).replace(/\.zip$/i, ""));
    // Requests the server's databases, which the check for a name already in use needs. It runs
    // again when another server is chosen.
    useEffect(() => {
        if (server && !isFile) {
            void listDatabases(server.id);
        }
    }, [server, isFile]);
    // The first reason that applies is shown and disables the button; undefined means that
    // creation can start. The order follows the user's steps: engine, server, name, then a clash
    // of names. The clash is only checked once the list is an array, so a list that hasn't arrived
    // doesn't block the start. The comparison is exact after trimming, so "Shop" doesn't clash
    // with "shop".
    const why = !drawnEngines.has(engine)
        ? `Databases of ${engines[engine].name} can't be created from a blueprint yet`
        : !isFile && !server
          ? `Choose a ${engines[engine].name} server first`
          : name.trim() === ""
            ? isFile
                ? "Choose the new file first"
                : "The database needs a name"
            : !isFile && Array.isArray(list) && (list as readonly string[]).includes(name.trim())
              ? `A database named ${name.trim()} already exists`
              : undefined;
    // Runs only from the button that is disabled while there is a reason not to start, which is
    // why the server can be asserted here. The name of a file is passed on untouched, as spaces
    // may belong to its path, whereas the name on a server is trimmed just as it was for the
    // checks.
    const start = (): void => {
        const copy = isFile ? { name } : { connection: server!.id, name: name.trim() };
        cloneRequests.start(id, { blueprint: state.path }, copy, [], false).catch((error: Error) => tell(error.message, { failed: true }));
    };
    // Choosing another blueprint calls buildFromBlueprint, which goes through openTab and leaves
    // this tab's state as it is. In the list, the folder of a script is split off to be shown
    // muted: "data/region.sql" becomes "data/" and the file's name, and a script without a slash
    // gets an empty folder. Only the first script carries data-focus, because undefined leaves the
    // attribute out for the others.
    return (
        <>
            <div className="bar clone-bar" data-region="bar">
                <span className="muted" data-rare>
                    Make
                </span>
                {isFile ? (
                    <button
                        type="button"
                        className="connection"
                        data-hint={name || "Choose the new database's file"}
                        onClick={() =>
                            void chooseFile({
                                title: "Create a database in a new file",
                                verb: "Make",
                                newName: `${blueprintName(state.path).replace(/\.zip$/i, "")}.db`,
                            }).then((chosen) => chosen && setState({ ...state, name: chosen.path }))
                        }
                    >
                        <Icon name="file" />
                        <span>{name === "" ? "a new file" : nameOfPath(name)}</span>
                        <Icon name="choose" />
                    </button>
                ) : (
                    <>
                        <input
                            className="field"
                            aria-label="Name of the database"
                            spellCheck={false}
                            value={name}
                            onChange={({ target }) => setState({ ...state, name: target.value })}
                        />
                        <span className="muted">on</span>
                        <PlaceButton
                            place={server && { connection: server.id }}
                            hint="Choose the server"
                            serversOf={engine}
                            choose={({ connection }) => setState({ ...state, server: connection })}
                        />
                    </>
                )}
                <span className="muted">from</span>
                <button
                    type="button"
                    className="connection"
                    data-hint={`${state.path}. Choose another blueprint`}
                    onClick={() => void buildFromBlueprint(server)}
                >
                    <Icon name="blueprint" />
                    <span>{blueprintName(state.path)}</span>
                    <Icon name="choose" />
                </button>
            </div>
            <ul className="blueprint-scripts" data-region="content" aria-label="The scripts of the blueprint">
                {scripts.map((script, at) => (
                    <li key={script}>
                        <button
                            type="button"
                            data-focus={at === 0 || undefined}
                            data-hint="Show its text"
                            onClick={() => void showScript(state, seen, script)}
                        >
                            <Icon name="script" />
                            <span className="muted">{script.slice(0, script.lastIndexOf("/") + 1)}</span>
                            {nameOfPath(script)}
                        </button>
                    </li>
                ))}
            </ul>
            <section ref={keepFree} className="panel" data-region="panel" aria-label="The new database">
                {why !== undefined && <p className="clone-problem">{why}.</p>}
                <div className="panel-head">
                    <h2>{counted(scripts.length, "script")}</h2>
                    <small>{isFile ? "They run in the new file" : "They run in the new database, with the rights of your login"}</small>
                    <span className="push" />
                    <button type="button" className="push-button" disabled={why !== undefined} data-hint={why} onClick={start}>
                        Create {isFile ? nameOfPath(name) : name}
                    </button>
                </div>
            </section>
        </>
    );
}

/** Shows a blueprint before and while a database is created from it. */
export default function BuildPage(props: TabProps<BuildState>): ReactNode {
    const { id, state } = props;
    // The clone is looked up by the tab's id, the same id under which Choice starts it.
    const clone = useClone(id);
    const [found, setFound] = useState<{ seen?: SeenBlueprint; failure?: string }>({});
    // Only used to offer the same server again if this blueprint can't be read and the user
    // chooses another.
    const server = useConnection(state.server);
    // Reads the blueprint again whenever the path changes. Both outcomes end up in the same state,
    // and each replaces the other.
    useEffect(() => {
        // Guards against an answer that arrives after the path has changed or the page has gone,
        // which would otherwise overwrite the result for the newer path.
        let isWanted = true;
        blueprintRequests.look(state.path).then(
            (seen) => isWanted && setFound({ seen }),
            (error: Error) => isWanted && setFound({ failure: error.message }),
        );
        return () => {
            isWanted = false;
        };
    }, [state.path]);
    // This return has to stay below the hooks, because React needs the same hooks to run in the
    // same order on every render, with or without a clone.
    if (clone) {
        return <CloneDatabaseProgressDialog id={id} shown={clone} />;
    }
    // Neither value is set until the first answer arrives, and that is what the waiting notice
    // stands for.
    const { seen, failure } = found;
    return (
        <div className="clone-page">
            {seen ? (
                <Choice {...props} seen={seen} />
            ) : failure === undefined ? (
                <p className="notice muted" role="status" data-region="content">
                    <Ring /> Reading the blueprint
                </p>
            ) : (
                <FailedNotice why={failure}>
                    <button type="button" className="push-button" data-focus onClick={() => void buildFromBlueprint(server)}>
                        Choose another blueprint…
                    </button>
                </FailedNotice>
            )}
        </div>
    );
}
