/*
 * Checks what happens to a list when a search is stopped, continued and refreshed, using a back
 * end that answers with prepared pages. The steps share the list of one tab, and each starts from
 * what the previous one left, so their order matters. The last step changes the list without
 * reading anything.
 */
import { expect, test, vi } from "vitest";
import { STORAGE_SEARCH_CHANNELS, type StorageSearchRequests } from "../../../backend/azure-storage/search/requests.ts";
import type { StorageItem } from "../../../backend/azure-storage/storageItems.ts";
import { openBackend } from "../../../tools/backendTest.ts";
import { backend } from "../../backend/index.ts";
import { chooseAll } from "./choosing.ts";
import { changeItems, chosenItems, folderListOf, readFolder, stopReading } from "./folderLists.ts";
import { searchFor, startIn } from "./folderState.ts";

const file = (path: string): StorageItem => ({ kind: "file", path });
const pathsNow = (): string[] | undefined => folderListOf("tab")?.items.map(({ path }) => path);

test("a stopped search continues with the list as the user has changed it since", async () => {
    let isKnown = true;
    const end = await openBackend(backend, (ipc) =>
        ipc.handle<StorageSearchRequests>(STORAGE_SEARCH_CHANNELS, {
            search: {
                async lasting({ signal, send }, _, from) {
                    if (from === 3 && isKnown) {
                        await send({ found: [], looked: 3 });
                        await send({ found: [file("d")], looked: 4 });
                        return;
                    }
                    // A page with `looked: 0` tells `readFolder` that the search begins anew, so
                    // it drops the items it had.
                    await send({ found: [], looked: 0 });
                    await send({ found: [file("a"), file("b")], looked: 2 });
                    // Only a search from the beginning waits to be stopped. A continued one ends
                    // after "b".
                    if (from === 0) {
                        await new Promise((resolve) => {
                            signal.addEventListener("abort", resolve);
                        });
                        // This page was on its way when the user stopped the search.
                        await send({ found: [file("c")], looked: 3 });
                        throw signal.reason;
                    }
                },
            },
        }),
    );
    const state = searchFor(startIn({ account: "shop", kind: "container", name: "files" }), "x");
    const reading = readFolder("tab", state);
    await vi.waitFor(() => expect(pathsNow()).toEqual(["a", "b"]));
    chooseAll("tab");
    stopReading("tab");
    await reading;
    // "c" arrived after everything had been selected, and even after the stop, but is selected as
    // well.
    expect(chosenItems("tab").map(({ path }) => path)).toEqual(["a", "b", "c"]);
    changeItems("tab", ["a"], []);
    await readFolder("tab", state, { goesOn: true });
    expect([pathsNow(), folderListOf("tab")!.read]).toEqual([["b", "c", "d"], 4]);

    const refreshing = readFolder("tab", state);
    // A refresh keeps the previous items until it ends, so only `read` shows that the page has
    // arrived.
    await vi.waitFor(() => expect(folderListOf("tab")!.read).toBe(2));
    stopReading("tab");
    await refreshing;
    await readFolder("tab", state, { goesOn: true });
    // "a" was removed from the list only, so the refresh finds it again.
    expect(pathsNow()).toEqual(["a", "b", "c", "d"]);

    // If the back end no longer knows the search, it begins again.
    isKnown = false;
    // Continues from 4, but the answer starts with 0, so "a" and "b" replace the four items.
    await readFolder("tab", state, { goesOn: true });
    expect(pathsNow()).toEqual(["a", "b"]);
    await end();

    changeItems("tab", [], [{ kind: "folder", path: "old/" }, file("old/a"), file("old.txt")]);
    // "old/a" goes with its folder, but "old.txt" doesn't start with "old/" and stays.
    changeItems("tab", ["old/", "b"], []);
    expect(pathsNow()).toEqual(["a", "old.txt"]);
});
