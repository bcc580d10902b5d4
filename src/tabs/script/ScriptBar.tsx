/*
 * Shows the bar of a script tab: the buttons to run, cancel and explain, the connection with its
 * menu, and the standing of the session. What it shows comes from two sources that can differ: the
 * tab's state says which connection and database were chosen, and the session says what is really
 * in use. Choosing in the menu writes the tab's state first and then ends the old session, so the
 * next one starts with the new choice.
 */
import type { ReactNode } from "react";
import { startDatabase } from "../../../backend/connections/savedConnection.ts";
import { changeText } from "../../files/fileFacts.ts";
import { engines } from "../../../language/engines.ts";
import { useConnection, useConnectionStore } from "../../connections/connectionStore.ts";
import { connectionItem } from "../../connections/connectionItem.tsx";
import { databaseEntries } from "../../connections/databaseEntries.ts";
import type { LanguageId } from "../../editor/languages.ts";
import { namesDatabase } from "../../metaInfo/databaseNames.ts";
import { listDatabases, useMetaInfoStore } from "../../metaInfo/metaInfoStore.ts";
import { CommandButton } from "../../pieces/buttons.tsx";
import { Icon } from "../../pieces/Icon.tsx";
import { MenuButton, type MenuEntries } from "../../pieces/menus.tsx";
import { Badge, EngineSign } from "../../pieces/Signs.tsx";
import { PlanButtons } from "../../plan/PlanButtons.tsx";
import { counted } from "../../pieces/shownTimes.ts";
import { isRunning, maySessionEnd, sessionRequests, useSession } from "../../sessions/sessionStore.ts";
import { setTabState } from "../../stores/workspaceStore.ts";
import type { TabProps } from "../tabKind.ts";
import { keepSchema } from "./keptDatabase.ts";
import { connectionMenu } from "./runCommands.ts";
import { scriptStateOf } from "./scriptState.ts";
import type { ScriptState } from "./scriptTab.tsx";

/**
 * Shows the chosen connection and the database in use, and offers the others in a menu. The
 * database name comes from the session only as long as that session belongs to the chosen
 * connection.
 */
function Connection({ id, state }: TabProps<ScriptState>): ReactNode {
    const connection = useConnection(state.connection);
    // Renders an open menu again when the list of databases arrives.
    useMetaInfoStore(({ lists }) => lists.get(state.connection ?? ""));
    const { phase, ...session } = useSession(id, ({ state }) => state);
    /** The last session may have been on another connection. */
    const isOwn = session.connection === state.connection;
    const database = isOwn ? session.database : undefined;
    const isConnected = isOwn && phase !== "none" && phase !== "lost";
    /** The database in which the next session starts, if there is no session. */
    const next = state.database ?? (connection && startDatabase(connection));
    // A live session knows best where it is, since a script may have switched the database.
    // Otherwise the place where the next session starts comes first. With "sales" in the tab's
    // state and a lost session that was in "master", this gives "sales".
    const current = isConnected ? (database ?? next) : (next ?? database);

    // Switches the tab to a connection, and to one of its databases if `inDatabase` is given.
    // Nothing changes when the choice is already in effect or when the user decides to keep the
    // session.
    async function choose(chosen: string, inDatabase?: string): Promise<void> {
        const { connections } = useConnectionStore.getState();
        const { engine } = connections.find((other) => other.id === chosen)!;
        // The database may be gone. Choosing the same connection again then leaves it.
        const isStuck = phase === "lost" && state.database !== undefined;
        // Choosing the current connection without a database normally does nothing. If the session
        // was lost and the tab names a database "shop", the same choice counts as a change, and
        // the tab drops "shop". A chosen database is compared with the one on display.
        const isSame = chosen === state.connection && (inDatabase === undefined ? !isStuck : inDatabase === current);
        // The question is asked only for a real change, because the left side of the condition is
        // checked first.
        if (isSame || !(await maySessionEnd(id, "this session", connection?.name ?? "the server"))) {
            return;
        }
        const language = engines[engine].language as LanguageId;
        // The state may have changed while the question was open.
        const now = scriptStateOf(id);
        // The state is missing if the tab was closed during the question.
        if (now) {
            // Builds on `now`, not on the `state` of this render, which would undo edits made
            // during the question. Without `inDatabase`, the earlier database is cleared, since it
            // belonged to the earlier choice.
            setTabState(id, { ...now, language, connection: chosen, database: inDatabase, connectsAtOnce: false });
        }
        if (inDatabase !== undefined) {
            // Not awaited, and a failure is ignored, so the switch goes on whether or not the
            // schema can be kept.
            void keepSchema(chosen, current, inDatabase).catch(() => {});
        }
        // Comes last, since this may take a second, and a script that is started in the meantime must run on the chosen connection.
        await sessionRequests.end(id, false);
    }
    const hasDatabases = connection !== undefined && namesDatabase(connection);
    // A function, so the connections are read from the store when the menu asks for its entries,
    // not when the bar was rendered.
    const entries = (): MenuEntries => [
        ...useConnectionStore.getState().connections.map((other) => ({
            ...connectionItem(other),
            isChosen: other.id === state.connection,
            run: () => void choose(other.id),
        })),
        ...(hasDatabases ? databaseEntries(connection, current, (chosen) => void choose(connection.id, chosen)) : []),
    ];
    return (
        <>
            <MenuButton name={connectionMenu} entries={entries} onOpen={() => hasDatabases && void listDatabases(connection.id, true)}>
                <button type="button" className="connection" data-hint="Change the connection or its database">
                    {connection ? (
                        <>
                            <EngineSign engine={connection.engine} isConnected={isConnected} />
                            <span>{connection.name}</span>
                            <small>{current}</small>
                        </>
                    ) : (
                        <span>Choose a connection</span>
                    )}
                    <Icon name="choose" />
                </button>
            </MenuButton>
            {connection?.production && <Badge kind="error">Production</Badge>}
            {connection?.readOnly && <Badge icon="readOnly">Read only</Badge>}
        </>
    );
}

/** Shows an open transaction, which only the user can end, or what has happened to the session. */
function Standing({ id }: { id: string }): ReactNode {
    // The checks below go by precedence: a session that is opening or lost is shown as such,
    // whatever its transaction says.
    const { transaction, pendingRows, phase, why, lostAt } = useSession(id, (session) => session.state);
    if (phase === "opening") {
        return (
            <div className="transaction muted">
                <span>Connecting…</span>
            </div>
        );
    }
    if (phase === "lost") {
        // With a known time, the text shows the time and the reason moves to the hint. Without
        // one, the reason itself is the text.
        return (
            <div className="transaction" role="alert">
                <Icon name="lost" />
                <span data-hint={why}>{lostAt === undefined ? why : `Session lost at ${changeText(lostAt)}`}</span>
                <CommandButton command="connectAgain" icon="refresh" kind="plain">
                    Connect again
                </CommandButton>
            </div>
        );
    }
    if (transaction === "none") {
        return null;
    }
    // A failed transaction can only be rolled back, so it gets no button to commit. For an open
    // one, a count of pending rows is shown if there is one; zero or undefined gives "Open
    // transaction".
    return (
        <div className="transaction">
            <Icon name="transaction" />
            <span>
                {transaction === "failed"
                    ? "The transaction has failed"
                    : pendingRows
                      ? `${counted(pendingRows)} not committed`
                      : "Open transaction"}
            </span>
            {transaction === "open" && (
                <CommandButton command="commit" icon="done" kind="plain">
                    Commit
                </CommandButton>
            )}
            <CommandButton command="rollBack" icon="undo" kind="plain">
                Roll back
            </CommandButton>
        </div>
    );
}

/** The bar above the script. It shows the connection, which people check before they run something. */
export function ScriptBar(props: TabProps<ScriptState>): ReactNode {
    // The buttons ask their commands whether they apply. That changes with the session, and when the connection is removed.
    useConnection(props.state.connection);
    // While a script runs, the Run button loses its emphasis as the next step.
    const running = useSession(props.id, ({ state }) => isRunning(state));
    useSession(props.id, ({ state }) => state.phase);
    return (
        <div className="bar" data-region="bar">
            <CommandButton command="run" icon="run" kind={running ? "plain" : "next"}>
                Run
            </CommandButton>
            <CommandButton command="cancel" icon="cancel" kind="plain">
                Cancel
            </CommandButton>
            <PlanButtons {...props.state} />
            <span className="gap" />
            <Connection {...props} />
            <Standing id={props.id} />
        </div>
    );
}
