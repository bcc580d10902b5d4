import { create } from "zustand";
import { CONNECTION_CHANNELS, type ConnectionRequests, type ConnectionsState } from "../../backend/connections/requests.ts";
import { placeOf, type SavedConnection } from "../../backend/connections/savedConnection.ts";
import { backend } from "../backend/index.ts";
import { tell } from "../pieces/toasts.tsx";

export const connectionRequests = backend.client<ConnectionRequests>(CONNECTION_CHANNELS);

/** The saved connections as the back end tells of them. */
export const useConnectionStore = create<ConnectionsState>(() => ({ connections: [], questions: [] }));

export function followConnections(): void {
    let takeBack: (() => void) | undefined;
    connectionRequests
        .watch()
        .onPart((state) => {
            if (state.problem !== useConnectionStore.getState().problem) {
                takeBack?.();
                takeBack = state.problem === undefined ? undefined : tell(state.problem, { failed: true });
            }
            useConnectionStore.setState(state, true);
        })
        // It ends with the back end, which the window tells in its own way.
        .catch(() => {});
}

export const connectionOf = (id: string | null | undefined): SavedConnection | undefined =>
    useConnectionStore.getState().connections.find((connection) => connection.id === id);

/** Tells the server and the login of a connection. What a server has told holds as long as this stays the same. */
export function serverBehind(id: string): string | undefined {
    const connection = connectionOf(id);
    return connection && serverAndLogin(connection);
}

const serverAndLogin = (connection: SavedConnection): string => JSON.stringify([placeOf(connection), connection.user]);

/** Calls back for each connection that is removed, or leads to another server or login than before. */
export function onRedirected(forget: (id: string) => void): void {
    useConnectionStore.subscribe((_, { connections }) =>
        connections.filter((before) => serverBehind(before.id) !== serverAndLogin(before)).forEach(({ id }) => forget(id)),
    );
}

/** Nothing when none is chosen, or when it has been removed. */
export const useConnection = (id: string | null | undefined): SavedConnection | undefined =>
    useConnectionStore(({ connections }) => connections.find((connection) => connection.id === id));
