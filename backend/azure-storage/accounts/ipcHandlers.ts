/*
 * Connects the account store to its IPC channels. The store's functions are passed without their
 * object, so they must not rely on `this`.
 */
import type { Ipc } from "../../../desktop/ipc.ts";
import { watchState } from "../../watchState.ts";
import type { StorageAccountStore } from "./accountStore.ts";
import { STORAGE_ACCOUNT_CHANNELS, type StorageAccountRequests } from "./requests.ts";

export function registerStorageAccountIpcHandlers(ipc: Ipc, store: StorageAccountStore): void {
    ipc.handle<StorageAccountRequests>(STORAGE_ACCOUNT_CHANNELS, {
        watch: watchState(store.state, store.onChange),
        save: store.save,
        remove: store.remove,
        answer: store.answer,
    });
}
