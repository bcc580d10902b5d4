/*
 * Reads and writes how long an account keeps deleted blobs, translating between the service's
 * settings and a plain number of days.
 */
import type { StorageClients } from "../../storageClients.ts";
import type { PolicyPort } from "./softDeletePolicy.ts";

export const createSdkPolicyPort = (clients: StorageClients): PolicyPort => ({
    async read(account) {
        const { deleteRetentionPolicy } = await (await clients.blob(account)).getProperties();
        // Days that are stored with a disabled policy don't count.
        return deleteRetentionPolicy?.enabled ? { days: deleteRetentionPolicy.days } : {};
    },
    async write(account, { days }) {
        // Settings that aren't included stay as they are.
        await (
            await clients.blob(account)
        ).setProperties({
            deleteRetentionPolicy: days === undefined ? { enabled: false } : { enabled: true, days },
        });
    },
});
