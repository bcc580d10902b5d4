/*
 * Keeps the settings in `network.json` and the proxy's password apart from them in the secret
 * store. The file just notes in `hasPassword` whether there is a password, and `proxy` joins the
 * two again.
 */
import { join } from "node:path";
import { createTextFiles } from "../../desktop/safeFiles.ts";
import type { Proxy, Target } from "../connections/savedConnection.ts";
import type { SecretStore } from "../connections/secretStore.ts";
import type { NetworkSettings } from "./requests.ts";

export interface NetworkSettingsStore {
    read(): Promise<NetworkSettings>;
    save(settings: NetworkSettings, password?: string): Promise<void>;
    /** Returns the proxy with its password. */
    proxy(): Promise<Target["proxy"]>;
}

/**
 * The name contains user, host and port, so a proxy with a changed port has no password until one
 * is saved for it.
 */
const secretName = ({ host, port, user = "" }: Proxy): string => `proxy ${user}@${host}:${port}`;

/** The network settings, which apply to all connections of this computer. */
export function createNetworkSettingsStore(folder: string, secrets: SecretStore): NetworkSettingsStore {
    const path = join(folder, "network.json");
    const files = createTextFiles();

    async function read(): Promise<NetworkSettings> {
        const json = await files.read(path);
        try {
            return json === undefined ? {} : (JSON.parse(json) as NetworkSettings);
        } catch {
            throw new Error(`The network settings in ${path} can't be read. Repair or remove that file.`);
        }
    }

    return {
        read,
        async save({ proxy }, password) {
            if (proxy && password !== undefined) {
                // This comes before the file is written: if it fails, the file doesn't claim a
                // password that wasn't stored.
                await secrets.write(secretName(proxy), password || undefined);
            }
            // Without `password`, the proxy's own flag stays. "" clears it, "x" sets it.
            const hasPassword = password === undefined ? proxy?.hasPassword : password !== "";
            await files.write(path, JSON.stringify({ proxy: proxy && { ...proxy, hasPassword } }, undefined, 4));
        },
        async proxy() {
            const { proxy } = await read();
            return proxy && { ...proxy, password: proxy.hasPassword ? await secrets.read(secretName(proxy)) : undefined };
        },
    };
}
