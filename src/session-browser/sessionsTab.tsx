/*
 * Defines the tab with a server's sessions: how it is opened, restored, labelled, refreshed and
 * drawn. Its state holds the id of the connection, by which `openSessions` finds a tab that is
 * already open and `useSigns` finds the name to show. The page is loaded only when it is first
 * rendered.
 */
import { lazy } from "react";
import type { BrowsedServer } from "../../backend/session-browser/requests.ts";
import { browsedEngines, type SessionName } from "../../backend/session-browser/sessionTypes.ts";
import type { SavedConnection } from "../../backend/connections/savedConnection.ts";
import { useConnection } from "../connections/connectionStore.ts";
import { activateTab, openTab, setTabSubject, useWorkspaceStore } from "../stores/workspaceStore.ts";
import type { TabKind } from "../tabs/tabKind.ts";
import { readSessions } from "./sessionLists.ts";

export interface SessionsState extends BrowsedServer {
    /** Whether the list is refreshed automatically. */
    isFollowed: boolean;
    filter: string;
    /**
     * Includes the start time, because a server can give the id of an ended session to a new one.
     */
    chosen?: SessionName;
}

export const hasSessions = (connection: SavedConnection | undefined): boolean =>
    connection !== undefined && browsedEngines[connection.engine] !== undefined;

const kind = "sessions";

/** Shows a server's sessions, in the tab that already has them if there is one. */
export function openSessions({ id }: SavedConnection, database?: string): void {
    // The kind is checked first, since the state of other tabs can have another shape. The
    // database isn't compared: an open tab keeps the one it has.
    const open = useWorkspaceStore.getState().tabs.find((tab) => tab.kind === kind && (tab.state as SessionsState).connection === id);
    if (open) {
        activateTab(open.id);
    } else {
        const state: SessionsState = { connection: id, ...(database !== undefined && { database }), isFollowed: true, filter: "" };
        setTabSubject(openTab(kind, "Sessions", state), "Sessions");
    }
}

/**
 * Accepts any stored value. Null and undefined become an empty object, which would otherwise throw
 * when taken apart.
 */
function isName(value: unknown): value is SessionName {
    const { id, started } = (value ?? {}) as Partial<Record<keyof SessionName, unknown>>;
    return typeof id === "string" && typeof started === "string";
}

const SessionsPage = lazy(() => import("./SessionsPage.tsx"));

export const sessionsTab: TabKind<SessionsState> = {
    name: "Sessions",
    icon: "sessions",
    // The tab can only be opened from a connection.
    beginnings: [],
    // Checks each field by itself, so a damaged one falls back without losing the others. Only an
    // explicit false turns off following; a missing value turns it on.
    restore(stored) {
        const { connection, database, isFollowed, filter, chosen } = (stored ?? {}) as Partial<Record<keyof SessionsState, unknown>>;
        return {
            connection: typeof connection === "string" ? connection : "",
            ...(typeof database === "string" && { database }),
            isFollowed: isFollowed !== false,
            filter: typeof filter === "string" ? filter : "",
            ...(isName(chosen) && { chosen }),
        };
    },
    // The connection can be deleted while its tab is open, which leaves the engine undefined and
    // shows the text instead of a name.
    useSigns(_, { connection }) {
        const on = useConnection(connection);
        return { engine: on?.engine, place: on?.name ?? "its connection is gone" };
    },
    commands: {
        readSessions: { label: "Refresh the sessions", keys: ["F5"], run: (_, state) => void readSessions(state, true) },
    },
    render: (props) => <SessionsPage {...props} />,
};
