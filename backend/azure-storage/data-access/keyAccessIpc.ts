/*
 * Switches a storage account from sign-in to its key, and tells a window beforehand why that isn't
 * possible. Both requests go through the same look, which searches the subscriptions for the
 * account and judges what it finds. One returns only the message of the problem, while the other
 * refuses because of it or reads the key and saves the account with it.
 */
import { createManagementClient } from "../../azure-environments/managementClient.ts";
import type { Handlers } from "../../../desktop/requests.ts";
import { findAccounts, readKey } from "../accounts/offeredAccounts.ts";
import type { OfferedAccount } from "../accounts/requests.ts";
import type { StorageAccount } from "../accounts/storageAccount.ts";
import type { StorageTools } from "../storageAreas.ts";
import { storageError, StorageRefusal, type StorageError } from "../storageErrors.ts";
import type { KeyAccessRequests } from "./requests.ts";

/** Checks in the data of the subscriptions whether an account can be accessed with its key. Returns the refusal, if any. */
export function keyAccessApplicability(
    { name, access }: Pick<StorageAccount, "name" | "access">,
    found: Pick<OfferedAccount, "allowsKeys"> | undefined,
): StorageError | undefined {
    // Has to come first: without a credential nothing is searched, so the next check would wrongly
    // report the account as missing.
    if (access !== "signIn") {
        return storageError("unsupported", `${name} isn't accessed with a sign-in, so Pelquin can't read its key.`);
    }
    if (!found) {
        return storageError("missing", `${name} isn't in any of your subscriptions. Ask its administrator for the key.`);
    }
    return found.allowsKeys ? undefined : storageError("denied", `${name} doesn't allow access by key. Keep using the sign-in.`);
}

export function createKeyAccessHandlers({ clients, httpClient, saveAccount }: StorageTools): Handlers<KeyAccessRequests> {
    async function look(id: string, signal: AbortSignal) {
        const { account, credential } = await clients.access(id);
        const management = credential && createManagementClient(account.environment, credential, httpClient);
        let found: OfferedAccount | undefined;
        // Stops at the first match, so the remaining subscriptions aren't queried. Without a
        // management client the list is empty and found stays undefined.
        for await (const accounts of management ? findAccounts(management, account.environment, signal) : []) {
            found = accounts.find(({ name }) => name === account.account);
            if (found) {
                break;
            }
        }
        return { account, management, found, problem: keyAccessApplicability(account, found) };
    }
    return {
        problem: { lasting: async ({ signal }, id) => (await look(id, signal)).problem?.message },
        use: {
            async lasting({ signal }, id) {
                const { account, management, found, problem } = await look(id, signal);
                if (problem) {
                    throw new StorageRefusal(problem);
                }
                // Both assertions hold here: without a problem found is set, and it can only be
                // set if there was a management client to search with.
                const key = await readKey(management!, found!.resource, signal);
                // Reading the key takes a while. The account may have been changed in the meantime.
                const { account: present } = await clients.access(id);
                if (present.account !== account.account || present.access !== "signIn") {
                    throw new Error(`${present.name} has been changed in the meantime. Try again.`);
                }
                // Builds on the account as it is now, not as it was before the key was read, so
                // that other changes made since are kept.
                await saveAccount({ ...present, access: "key" }, { key });
            },
        },
    };
}
