import { create } from "zustand";
import { CONNECTION_CHANNELS, type ConnectionRequests, type ConnectionsState } from "../../backend/connections/requests.ts";
import { placeOf, type SavedConnection } from "../../backend/connections/savedConnection.ts";
import { backend } from "../backend/index.ts";
import { tell } from "../pieces/toasts.tsx";

export const connectionRequests = backend.client<ConnectionRequests>(CONNECTION_CHANNELS);

/** The saved connections, as reported by the back end. */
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
        // The request ends with the back end, which the window reports separately.
        .catch(() => {});
}

export const connectionOf = (id: string | null | undefined): SavedConnection | undefined =>
    useConnectionStore.getState().connections.find((connection) => connection.id === id);

/** Identifies a connection's server and login. Information from a server stays valid as long as this doesn't change. */
export function serverBehind(id: string): string | undefined {
    const connection = connectionOf(id);
    return connection && serverAndLogin(connection);
}

const serverAndLogin = (connection: SavedConnection): string => JSON.stringify([placeOf(connection), connection.user]);

/** Calls `forget` for each connection that was removed or now has a different server or login. */
export function onRedirected(forget: (id: string) => void): void {
    useConnectionStore.subscribe((_, { connections }) =>
        connections.filter((before) => serverBehind(before.id) !== serverAndLogin(before)).forEach(({ id }) => forget(id)),
    );
}

/** Returns undefined if no connection is chosen or it has been removed. */
export const useConnection = (id: string | null | undefined): SavedConnection | undefined =>
    useConnectionStore(({ connections }) => connections.find((connection) => connection.id === id));
