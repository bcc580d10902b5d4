/*
 * Turns an id into the access that the assistant has there now and a text that identifies where
 * the place leads. Both stores are read on each call and nothing is kept here. Connections are
 * searched before accounts, and an id found in neither gives undefined.
 */
import type { StorageAccountStore } from "../azure-storage/accounts/accountStore.ts";
import type { ConnectionStore } from "../connections/connectionStore.ts";
import type { PlaceNow, Places } from "./assistantGate.ts";
import { leadsTo } from "./assistantQueries.ts";

/** Looks up the user's connections and storage accounts in their current saved state. */
export function savedPlaces(
    connections: Pick<ConnectionStore, "state" | "onChange">,
    accounts: Pick<StorageAccountStore, "state" | "onChange">,
): Places {
    return {
        async now(id): Promise<PlaceNow | undefined> {
            const connection = (await connections.state()).connections.find((one) => one.id === id);
            if (connection) {
                const { assistant, readOnly } = connection;
                // A read-only connection caps the setting: "ask" becomes "read", while a setting
                // that is off stays off.
                return { assistant: assistant && readOnly ? "read" : assistant, target: leadsTo(connection) };
            }
            const account = (await accounts.state()).accounts.find((one) => one.id === id);
            if (account) {
                // The name and the access setting are left out of the target, so changing those
                // alone doesn't make it look like another place. A change to another field of the
                // account does.
                const { name: _, assistant, ...leads } = account;
                return { assistant, target: JSON.stringify(leads) };
            }
            return undefined;
        },
        onChange(listener) {
            const stops = [connections.onChange(listener), accounts.onChange(listener)];
            return () => stops.forEach((stop) => stop());
        },
    };
}
