/*
 * Passes requests to read or save the network settings to the store; its `proxy`, which returns
 * the password, isn't offered.
 */
import type { Ipc } from "../../desktop/ipc.ts";
import type { NetworkSettingsStore } from "./networkSettingsStore.ts";
import { NETWORK_CHANNELS, type NetworkRequests } from "./requests.ts";

export function registerNetworkIpcHandlers(ipc: Ipc, { read, save }: NetworkSettingsStore): void {
    ipc.handle<NetworkRequests>(NETWORK_CHANNELS, { read, save });
}
