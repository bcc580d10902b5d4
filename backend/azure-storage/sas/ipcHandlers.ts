/*
 * Tells which choices there are for signing an address, and signs it. The choices depend on how
 * the account is accessed and on what the address is for: `problemOf` looks for a reason why
 * signing is impossible, and stored policies are only read if there is none. Signing itself goes
 * straight to the port, without these checks.
 */
import type { Handlers } from "../../../desktop/requests.ts";
import { isDataLake } from "../hns/dataLakes.ts";
import type { AccessPolicy } from "../properties/resourceAclPort.ts";
import { accessPolicies } from "../properties/sdkPropertiesPort.ts";
import type { StorageTools } from "../storageAreas.ts";
import type { SasChoices, SasRequests } from "./requests.ts";
import type { SasTarget } from "./sasPort.ts";
import { targetKind } from "./sasRules.ts";
import { createSdkSasPort } from "./sdkSasPort.ts";

export function createSasHandlers({ clients }: StorageTools): Handlers<SasRequests> {
    // Only containers are asked for policies. For a share or a complete account the list is empty
    // without any request.
    async function policiesOf({ account, holder }: SasTarget): Promise<AccessPolicy[]> {
        if (holder?.kind !== "container") {
            return [];
        }
        try {
            return (await accessPolicies((await clients.blob(account)).getContainerClient(holder.name)).read()).policies;
        } catch {
            // Addresses can be signed without policies.
            return [];
        }
    }

    // The checks go from the account to the target, and the first problem found is returned. An
    // empty object means that signing is possible.
    async function problemOf(target: SasTarget): Promise<Pick<SasChoices, "problem" | "instead">> {
        const { account } = await clients.access(target.account);
        if (account.access === "address") {
            return {
                problem:
                    "This account is accessed with a signed address, which can't be used to sign others. Add it with its key, or sign in.",
            };
        }
        // Without the key, only containers and what is in them can be signed for, not a complete
        // account or a share.
        if (account.access !== "key" && (!target.holder || target.holder.kind === "share")) {
            return { problem: "A sign-in can't sign for this. Add the account with its key." };
        }
        if (targetKind(target) !== "folder") {
            return {};
        }
        const { holder } = target;
        // The service is only asked about a folder in a container. A folder in a share counts as
        // not being in a Data Lake.
        const isLake = holder?.kind === "container" && (await isDataLake(clients, { ...holder, account: target.account }));
        const problem = `Only a Data Lake has signed addresses for single folders. Create one for the complete ${target.holder?.kind}, or for each file.`;
        // The alternative keeps the account and the holder but drops the folder, so it stands for
        // the complete container or share.
        return isLake ? {} : { problem, instead: { account: target.account, holder: target.holder } };
    }

    return {
        async choices(target) {
            const { account } = await clients.access(target.account);
            const signedBy = account.access === "key" ? "key" : "signIn";
            const no = await problemOf(target);
            // Policies are only offered with a key. The spread adds `problem` and `instead` only
            // where they were found.
            return { signedBy, policies: signedBy === "key" && no.problem === undefined ? await policiesOf(target) : [], ...no };
        },
        sign: createSdkSasPort(clients).sign,
    };
}
