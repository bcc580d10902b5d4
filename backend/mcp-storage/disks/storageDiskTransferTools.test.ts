import { expect, test } from "vitest";
import { createIpc } from "../../../desktop/ipc.ts";
import { startToolTest } from "../../../tools/toolTest.ts";
import type { Disk } from "../../azure-disks/diskPort.ts";
import { DISK_CHANNELS, type DiskRequests } from "../../azure-disks/requests.ts";
import type { TransferOrder } from "../../azure-storage/transfers/transferManagerTypes.ts";
import { registerDiskTransferTools } from "./storageDiskTransferTools.ts";

const ref = { kind: "disk", subscriptionId: "sub", resourceGroup: "shop", name: "ledger" } as const;
const disk: Disk = { ref, size: 64 * 1024 ** 3, location: "westeurope", usedBy: ["ledger-vm"] };
/**
 * The tools only pass this on, so its shape doesn't matter; the last check is that the same value
 * arrives in the order.
 */
const approval = { protections: {} } as never;

const areas = createIpc();
areas.handle<DiskRequests>(DISK_CHANNELS, {
    subscriptions: {
        // One sign-in fails and the other works, which shows that a failure doesn't hide the rest.
        async lasting(_, signIn) {
            if (signIn === "old") {
                throw new Error("The sign-in has expired.");
            }
            return [{ id: "sub", name: "Shop" }];
        },
    },
    list: { lasting: async ({ send }) => void (await send([disk])) },
    places: { lasting: async () => ({ regions: [], groups: [] }) },
    planCopy: {
        // The name decides the plan: "locked" is refused, other names get an approval and one line
        // for the user.
        lasting: async (_, _signIn, { name }) =>
            name === "locked" ? { refusal: "This disk can't be copied." } : { approval, lines: ["Only you can reach the copy."] },
    },
    downloadProblem: { lasting: async () => undefined },
    checkVhd: () => ({ size: 512 }),
});
const { tools, gate, asked, answers, call } = startToolTest();
const orders: TransferOrder[] = [];
registerDiskTransferTools(tools, {
    gate,
    areas,
    azure: {
        // "old" comes first, so its error has to come before anna's subscriptions in the text.
        read: async () => ({
            environment: "public",
            apps: {},
            signIns: ["old", "anna"].map((id) => ({ id, user: `${id}@shop.example`, environment: "public", way: "browser" })),
        }),
    },
    transfers: {
        // Records the order instead of transferring anything.
        async run(order) {
            orders.push(order);
            return { text: "begun", data: {} };
        },
        look: async () => ({ text: "", data: {} }),
    },
});

test("disks are visible once the user allows it, and copied once they allow that as well", async () => {
    answers(false);
    await expect(call("list_disks")).rejects.toThrow("refused");
    answers(true);
    const { text: signIns } = await call("list_disks");
    expect(signIns).toContain(
        "can't be read: The sign-in has expired.\nsignIn anna is anna@shop.example, with the subscriptions:\nsub: Shop",
    );
    // Reading was allowed above, so the count of questions must stay the same after the next call.
    const questions = asked.length;
    const { text } = await call("list_disks", { signIn: "anna", subscription: "sub" });
    // The size of 64 * 1024 ** 3 bytes is shown as 64 GB. The disk has no state, so that part is
    // missing without leaving an empty place between commas.
    expect(text).toBe("disk shop/ledger, 64 GB, westeurope, used by ledger-vm");
    expect(asked).toHaveLength(questions);

    const copy = { signIn: "anna", from: ref, to: { ref: { ...ref, name: "copy" }, region: "northeurope" } };
    // The refusal of the plan is what rejects here, before the user is asked about a copy.
    await expect(call("copy_disk", { ...copy, from: { ...ref, name: "locked" } })).rejects.toThrow("can't be copied");
    answers(false);
    await expect(call("copy_disk", copy)).rejects.toThrow("refused");
    // Neither the refused plan nor the user's no may have reached the transfers.
    expect(orders).toEqual([]);
    answers(true);
    await call("copy_disk", copy);
    expect(asked.at(-1)?.statements[0]).toBe("Copy shop/ledger to the new disk shop/copy in northeurope\nOnly you can reach the copy.");
    expect(orders).toMatchObject([{ kind: "diskCopy", approval, to: { region: "northeurope" } }]);
});
