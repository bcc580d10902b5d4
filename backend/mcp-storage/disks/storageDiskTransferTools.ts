/*
 * Gives a model tools to list Azure's managed disks and to copy, download and upload them.
 * Everything that only looks goes through one shared allowance, while each transfer is put to the
 * user separately through the gate. The three transferring tools first check the request by
 * reading, so an impossible one fails before the user is asked about it, and then hand an order to
 * the transfers. Their sign-in ids come from the listing, which therefore has to be called first.
 */
import { z } from "zod";
import { createAreaClient } from "../../areaClient.ts";
import type { Disk, Subscription } from "../../azure-disks/diskPort.ts";
import { DISK_CHANNELS, type DiskRequests } from "../../azure-disks/requests.ts";
import type { AzureSettingsStore } from "../../azure-environments/settingsStore.ts";
import { counted } from "../../counted.ts";
import { wholePath } from "../../files/folders.ts";
import { createAllowances } from "../../mcp-server/allowances.ts";
import { asLine, asName, type AssistantPlace } from "../../mcp-server/assistantGate.ts";
import { dataNotice, type ToolAnswer, type ToolCall, type ToolTable } from "../../mcp-server/toolTable.ts";
import type { TransferOrder } from "../../azure-storage/transfers/transferManagerTypes.ts";
import { moreText, skipInput, takePage, type StorageToolSurroundings } from "../storageAccess.ts";

interface DiskSurroundings extends Pick<StorageToolSurroundings, "gate" | "areas" | "transfers"> {
    azure: Pick<AzureSettingsStore, "read">;
}

/**
 * The size of a page. The tool's description quotes it to the model, so both change together.
 */
const disksAtOnce = 100;

/**
 * Identifies an existing disk or snapshot. The kind falls back to "disk", so a snapshot has to be
 * named as one.
 */
const refInput = z.object({
    kind: z.enum(["disk", "snapshot"]).default("disk"),
    subscriptionId: z.string().min(1),
    resourceGroup: z.string().min(1),
    name: z.string().min(1),
});
/**
 * Describes the disk to be created. The region is required even for a copy within the same one,
 * since the plan is made for it.
 */
const newDiskInput = z.object({
    ref: refInput,
    region: z.string().min(1).describe("As westeurope"),
    sku: z.string().default("StandardSSD_LRS"),
    zone: z.string().optional(),
});
const signInInput = { signIn: z.string().min(1).describe("The id of who has signed in, from list_disks") };

/**
 * Rounds to whole units of 1024 ** 3 bytes and groups the digits: 1024 ** 4 bytes become "1,024
 * GB", and less than half a unit becomes "0 GB".
 */
const sizeText = (bytes: number): string => `${Math.round(bytes / 1024 ** 3).toLocaleString("en")} GB`;
const nameOf = ({ resourceGroup, name }: z.infer<typeof refInput>): string => `${resourceGroup}/${name}`;

/** Adds the tools for Azure's managed disks. Disks have no access setting, so the user is asked once per conversation. */
export function registerDiskTransferTools(tools: ToolTable, { azure, gate, areas, transfers }: DiskSurroundings): void {
    const disks = createAreaClient<DiskRequests>(areas, DISK_CHANNELS);
    const allowances = createAllowances(gate);
    // All sign-ins and subscriptions share this one place, and nothing passed to the allowance
    // tells them apart, so the user isn't asked again for each.
    const place = { id: "azure-disks", name: "Azure's managed disks" };
    const question = {
        title: "Let the assistant see your managed disks?",
        where: "It will see their names, sizes and regions, and who has signed in to Azure here.",
        shown: "Read the list of managed disks",
    };
    // Every look at disks, sign-ins or a local VHD in these tools runs through here, so that none
    // happens before the user has allowed it.
    const read = <Answer>(call: ToolCall, work: () => Promise<Answer>): Promise<Answer> => allowances.read(place, call, question, work);

    /** The user sees each transfer before it starts, and then in the list of transfers. */
    const transfer = (
        call: ToolCall,
        order: TransferOrder,
        { title, button, lines, name, target }: { title: string; button: string; lines: string[]; name: string; target: string },
    ): Promise<ToolAnswer> => {
        // The place has no saved access setting, so "ask" is supplied here for the gate.
        const asked: AssistantPlace = { ...place, assistant: "ask" };
        // Each line goes through asLine by itself before the joining, so the line breaks between
        // them are the ones added here.
        const shown = lines.map(asLine).join("\n");
        // The order runs inside the callback, after the user's consent. If they refuse, the call
        // rejects and nothing reaches the transfers.
        return gate.change(
            asked,
            call,
            { title, button, where: "Azure may charge for this. This is what will happen:", shown, text: shown },
            async () => ({
                answer: await transfers.run(order, name, target, call),
            }),
        );
    };

    tools.add({
        name: "list_disks",
        title: "List managed disks",
        description: `Lists the managed disks and snapshots of an Azure subscription, ${disksAtOnce} at a time. Without one it lists who has signed in, and their subscriptions.
Returns their names, sizes, regions and the machines that use them. ${dataNotice}`,
        input: { signIn: z.string().optional(), subscription: z.string().optional().describe("Its id"), ...skipInput },
        reads: true,
        run: ({ signIn, subscription, skip }, call) =>
            read(call, async () => {
                // Both ids are needed to list disks. With only a sign-in its subscriptions are
                // listed, and with only a subscription all sign-ins are, since a subscription
                // can't be read without knowing as whom.
                if (signIn === undefined || subscription === undefined) {
                    const { signIns } = await azure.read();
                    const found: { signIn: string; user: string; subscriptions: Subscription[]; problem?: string }[] = [];
                    // The sign-ins are asked one after the other, so the answer keeps their saved
                    // order.
                    for (const { id, user } of signIns.filter((one) => signIn === undefined || one.id === signIn)) {
                        try {
                            found.push({ signIn: id, user, subscriptions: await disks.subscriptions(call, id) });
                        } catch (error) {
                            // A cancelled call also ends up in this catch. Without this line it
                            // would be reported as a problem of the sign-in, and the loop would go
                            // on to the next.
                            call.signal.throwIfAborted();
                            // The sign-in may have expired. The others still work.
                            found.push({ signIn: id, user, subscriptions: [], problem: (error as Error).message });
                        }
                    }
                    // One line for each sign-in, followed by its subscriptions as "id: name",
                    // which gives the model both ids that it needs for the next call.
                    const lines = found.flatMap((one) => [
                        `signIn ${one.signIn} is ${one.user}, ${one.problem === undefined ? "with the subscriptions:" : `but its subscriptions can't be read: ${one.problem}`}`,
                        ...one.subscriptions.map(({ id, name }) => `${id}: ${name}`),
                    ]);
                    return { text: lines.join("\n") || "Nobody has signed in to Azure in Pelquin.", data: { signIns: found } };
                }
                // The disks arrive in parts, and the page is cut from them by the number to skip
                // and the size of a page.
                const page = await takePage<Disk>(call, skip, disksAtOnce, (part) => disks.list(part, signIn, subscription));
                // Picks the fields by name, so that others the disk may have don't reach the
                // model. The text and the data are both made from this list.
                const shown = page.items.map(({ ref, size, location, state, usedBy }) => ({ ref, size, location, state, usedBy }));
                // An absent state and an empty list of users are filtered out before joining, as
                // in "disk shop/ledger, 64 GB, westeurope".
                const lines = shown.map(({ ref, size, location, state, usedBy }) =>
                    [`${ref.kind} ${nameOf(ref)}`, sizeText(size), location, state, usedBy.length > 0 && `used by ${usedBy.join(", ")}`]
                        .filter(Boolean)
                        .join(", "),
                );
                return { text: [...lines, ...moreText(page, skip)].join("\n"), data: { disks: shown, hasMore: page.hasMore } };
            }),
    });

    tools.add({
        name: "copy_disk",
        title: "Copy a managed disk",
        description: `Copies a managed disk or snapshot within Azure, also to another region, once the user has allowed it.
Returns the state of the transfer. Use look_at_transfer for its progress.`,
        input: { ...signInInput, from: refInput, to: newDiskInput },
        reads: false,
        async run({ signIn, from, to }, call) {
            // The plan holds either a refusal or an approval with lines for the user. Thrown here,
            // the refusal becomes the tool's error and no question about copying appears.
            const plan = await read(call, () => disks.planCopy(call, signIn, from, to.region));
            if ("refusal" in plan) {
                throw new Error(plan.refusal);
            }
            const target = nameOf(to.ref);
            // The approval from the plan travels in the order, and the plan's lines are shown
            // below the one that names both disks. So the user decides on the same plan that is
            // carried out.
            return transfer(
                call,
                { kind: "diskCopy", signIn, from, to, approval: plan.approval },
                {
                    title: `Let the assistant copy ${asName(from.name)}?`,
                    button: "Copy the disk",
                    lines: [`Copy ${nameOf(from)} to the new disk ${target} in ${to.region}`, ...plan.lines],
                    name: from.name,
                    target,
                },
            );
        },
    });

    tools.add({
        name: "download_disk",
        title: "Download a managed disk",
        description: `Downloads a managed disk or snapshot as a VHD to this computer, once the user has allowed it. An existing file is never replaced.
Returns the state of the transfer. Use look_at_transfer for its progress.`,
        input: { ...signInInput, from: refInput, file: z.string().min(1).describe("The full path of the new file") },
        reads: false,
        async run({ signIn, from, file }, call) {
            // A text means that the disk can't be downloaded and why; undefined means that it can.
            const problem = await read(call, () => disks.downloadProblem(call, signIn, from));
            if (problem !== undefined) {
                throw new Error(problem);
            }
            // The resolved path goes into the order, the question and the list of transfers alike,
            // so the user sees where the file will really be written.
            const to = wholePath(file);
            // "skip" is what keeps the promise in the description that an existing file is never
            // replaced.
            return transfer(
                call,
                { kind: "diskDownload", signIn, from, to, ifThere: "skip" },
                {
                    title: `Let the assistant download ${asName(from.name)}?`,
                    button: "Download the disk",
                    lines: [`Download ${nameOf(from)} to this file:`, to],
                    name: from.name,
                    target: to,
                },
            );
        },
    });

    tools.add({
        name: "upload_disk",
        title: "Upload a managed disk",
        description: `Creates a managed disk from a VHD on this computer, once the user has allowed it.
Returns the state of the transfer. Use look_at_transfer for its progress.`,
        input: {
            ...signInInput,
            file: z.string().min(1).describe("The full path of the VHD"),
            to: newDiskInput,
            system: z
                .object({ type: z.enum(["Windows", "Linux"]), generation: z.enum(["V1", "V2"]) })
                .optional()
                .describe("For a disk with an operating system; leave it out for a data disk"),
        },
        reads: false,
        async run({ signIn, file, to, system }, call) {
            const from = wholePath(file);
            // The file is checked before the question, and its size goes into the title so that
            // the user sees how much will leave the computer.
            const { size } = await read(call, () => disks.checkVhd(call, from));
            const target = nameOf(to.ref);
            // Without a system the order carries undefined there, which stands for a data disk.
            // The transfer is named after the new disk, because the source is a file and has no
            // disk name.
            return transfer(
                call,
                { kind: "diskUpload", signIn, from, to, system },
                {
                    title: `Let the assistant upload ${counted(size, "byte")} as a disk?`,
                    button: "Upload the disk",
                    lines: [`Upload ${from}`, `as the new disk ${target} in ${to.region}`],
                    name: to.ref.name,
                    target,
                },
            );
        },
    });
}
