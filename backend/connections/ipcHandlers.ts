/*
 * Connects the requests on the connection channels directly to the store's methods, while `watch`
 * is served from the store's state and its change listener.
 */
import type { Ipc } from "../../desktop/ipc.ts";
import { watchState } from "../watchState.ts";
import type { ConnectionStore } from "./connectionStore.ts";
import { CONNECTION_CHANNELS, type ConnectionRequests } from "./requests.ts";

export function registerConnectionsIpcHandlers(ipc: Ipc, store: ConnectionStore): void {
    ipc.handle<ConnectionRequests>(CONNECTION_CHANNELS, {
        watch: watchState(store.state, store.onChange),
        save: store.save,
        setAssistant: store.setAssistant,
        remove: store.remove,
        answer: store.answer,
    });
}
