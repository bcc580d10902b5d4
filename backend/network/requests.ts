import type { Channels } from "../../desktop/requests.ts";
import type { Proxy } from "../connections/savedConnection.ts";

export interface NetworkSettings {
    proxy?: Proxy;
}

export interface NetworkRequests {
    read: () => NetworkSettings;
    /** The proxy's password stays as it is unless one is given; an empty one is forgotten. */
    save: (settings: NetworkSettings, password?: string) => void;
}

export const NETWORK_CHANNELS = { read: "network:read", save: "network:save" } as const satisfies Channels<NetworkRequests>;
