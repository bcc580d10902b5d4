import type { Channels } from "../../desktop/requests.ts";
import type { Proxy } from "../connections/savedConnection.ts";

export interface NetworkSettings {
    proxy?: Proxy;
}

export interface NetworkRequests {
    read: () => NetworkSettings;
    /** Without `password`, the proxy's password stays; an empty string removes it. */
    save: (settings: NetworkSettings, password?: string) => void;
}

export const NETWORK_CHANNELS = { read: "network:read", save: "network:save" } as const satisfies Channels<NetworkRequests>;
