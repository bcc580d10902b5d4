/*
 * Runs the disk store against a fake backend through three situations: no visible subscription, a
 * reading cancelled midway, and a refresh after a group was added. The steps share one store and
 * build on each other, so their order matters.
 */
import { expect, test, vi } from "vitest";
import type { Disk, Subscription } from "../../backend/azure-disks/diskPort.ts";
import { DISK_CHANNELS, type DiskRequests } from "../../backend/azure-disks/requests.ts";
import { openBackend } from "../../tools/backendTest.ts";
import { backend } from "../backend/index.ts";
import { disksOf, readDisks, stopReadingDisks, subscriptionOf } from "./diskStore.ts";

const place = { signIn: "anna" };

test("a refresh finds what has been added in Azure since, and a cancelled one says so", async () => {
    // The handlers below answer from these variables, so changing them between readings plays the
    // part of changes in Azure.
    const subscriptions: Subscription[] = [];
    const groups: string[] = [];
    let isSilent = false;
    const end = await openBackend(backend, (ipc) =>
        ipc.handle<Pick<DiskRequests, "subscriptions" | "list" | "places">>(DISK_CHANNELS, {
            subscriptions: { lasting: async () => subscriptions },
            list: {
                async lasting({ signal, send }) {
                    if (isSilent) {
                        // This promise never resolves. It only rejects on abort, which keeps the
                        // listing open until it is cancelled.
                        await new Promise((_, reject) => {
                            signal.addEventListener("abort", () => reject(signal.reason as Error));
                        });
                    }
                    await send([
                        { ref: { kind: "disk", subscriptionId: "1", resourceGroup: "g", name: "d" }, size: 1, usedBy: [] } as Disk,
                    ]);
                },
            },
            places: { lasting: async () => ({ regions: [], groups }) },
        }),
    );
    await readDisks(place);
    expect(disksOf(place)).toMatchObject({ isComing: false, failure: expect.stringContaining("can't see any subscriptions") });

    subscriptions.push({ id: "1", name: "Shop" });
    isSilent = true;
    const reading = readDisks(place);
    // The store calls the listing in the same step that publishes the subscriptions, so once the
    // name is visible, the cancellation hits the listing and not the earlier question.
    await vi.waitFor(() => expect(subscriptionOf(place)?.name).toBe("Shop"));
    stopReadingDisks(place);
    await reading;
    expect(disksOf(place)).toEqual({ isComing: false, failure: "Reading the disks was cancelled." });

    isSilent = false;
    await readDisks(place);
    groups.push("new");
    // The second reading proves that the groups are asked for each time and not kept from the
    // first.
    await readDisks(place);
    expect(disksOf(place)).toMatchObject({ disks: [{ ref: { name: "d" } }], places: { groups: ["new"] }, failure: undefined });
    await end();
});
