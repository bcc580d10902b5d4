/*
 * Answers the questions a user interface asks about Azure disks before a transfer starts. A
 * handler that gets a sign-in turns it into a fresh disk port through `openDisks`, asks that port,
 * and returns plain data, so no port is kept between requests. Refusals found here go back as text
 * rather than as errors.
 */
import type { Handlers } from "../../desktop/requests.ts";
import { createManagementClient } from "../azure-environments/managementClient.ts";
import type { StorageTools } from "../azure-storage/storageAreas.ts";
import { copyApprovalOf, copyPreservationLines } from "../copyPolicy.ts";
import { createArmDiskPort, type DiskPort } from "./diskPort.ts";
import { copyProblem, downloadRefusal, readSource } from "./diskRules.ts";
import type { DiskRequests } from "./requests.ts";
import { checkLocalVhd } from "./upload/diskUploadItem.ts";

/** Disks are created and opened within a second or two. In milliseconds. */
const betweenQuestions = 500;

/** Opens the disks that a signed-in user may see. */
export async function openDisks(
    { credentials, httpClient }: Pick<StorageTools, "credentials" | "httpClient">,
    signIn: string,
): Promise<DiskPort> {
    const { credential, environment } = await credentials.of(signIn);
    return createArmDiskPort(createManagementClient(environment, credential, httpClient, betweenQuestions));
}

export const createDiskHandlers = (tools: StorageTools): Handlers<DiskRequests> => ({
    subscriptions: { lasting: async ({ signal }, signIn) => (await openDisks(tools, signIn)).subscriptions(signal) },
    list: {
        // Each batch is sent before the next one is requested, so a slow receiver also slows the
        // listing.
        async lasting({ signal, send }, signIn, subscription) {
            for await (const disks of (await openDisks(tools, signIn)).list(subscription, signal)) {
                await send(disks);
            }
        },
    },
    places: {
        // Both lists are requested at once on one port. If either fails, the whole request fails.
        async lasting({ signal }, signIn, subscription) {
            const port = await openDisks(tools, signIn);
            const [regions, groups] = await Promise.all([port.regions(subscription, signal), port.groups(subscription, signal)]);
            return { regions, groups };
        },
    },
    planCopy: {
        // The approval returned here is what the copy later compares deeply with the source's
        // state, so a change in between stops the copy.
        async lasting({ signal }, signIn, ref, region) {
            const source = await readSource(await openDisks(tools, signIn), ref, signal);
            const refusal = copyProblem(source, region);
            const approval = copyApprovalOf(source);
            return refusal ? { refusal: refusal.message } : { approval, lines: copyPreservationLines(approval.protections) };
        },
    },
    downloadProblem: {
        // Gives undefined if nothing speaks against it. The download checks the same rule again
        // when it runs.
        lasting: async ({ signal }, signIn, ref) => downloadRefusal(await readSource(await openDisks(tools, signIn), ref, signal))?.message,
    },
    checkVhd: checkLocalVhd,
});
