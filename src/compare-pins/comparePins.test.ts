/*
 * Walks one comparison tab through pinning, changing its choices, reloading the pins and
 * unpinning, against a backend that keeps its files in a temporary folder. Since changes reach the
 * backend after the store has changed, the saved list is polled rather than read once.
 */
import { mkdtemp, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, beforeAll, expect, test } from "vitest";
import { COMPARE_PIN_CHANNELS, type ComparePin, type ComparePinRequests } from "../../backend/compare-pins/requests.ts";
import { createSavedItems } from "../../backend/savedItems.ts";
import { registerWorkspaceIpcHandlers } from "../../backend/workspace/ipcHandlers.ts";
import { openBackend } from "../../tools/backendTest.ts";
import { backend } from "../backend/index.ts";
import { openTab, setTabState, useWorkspaceStore } from "../stores/workspaceStore.ts";
import { canPin, loadComparePins, openComparePin, pinComparison, pinInFront, unpin, useComparePins } from "./comparePins.ts";
import { captureComparePinDefinition, registerPinCapture } from "./pinCapture.ts";

const requests = backend.client<ComparePinRequests>(COMPARE_PIN_CHANNELS);
let folder: string;
let end: () => Promise<void>;

beforeAll(async () => {
    folder = await mkdtemp(join(tmpdir(), "pins-"));
    end = await openBackend(backend, (ipc) => {
        registerWorkspaceIpcHandlers(ipc, folder);
        ipc.handle<ComparePinRequests>(COMPARE_PIN_CHANNELS, createSavedItems<ComparePin>(join(folder, "pins.json"), "pins"));
    });
});
afterAll(async () => {
    // Ends the backend before the folder that it writes to is deleted.
    await end();
    await rm(folder, { recursive: true });
});

test("a comparison is pinned with its current choices, and opens with them again", async () => {
    const tab = openTab("comparison", "Comparison", { choice: "first" });
    // No capture is registered for the tab yet, so there is nothing to pin.
    expect(canPin()).toBe(false);
    const stop = registerPinCapture(tab, () => captureComparePinDefinition(useWorkspaceStore.getState().getTab(tab)));
    // Changed after the capture was registered, which shows that the choices are read when
    // pinning.
    setTabState(tab, { choice: "second" });
    pinComparison();
    expect([canPin(), pinInFront()?.state]).toEqual([false, { choice: "second" }]);
    setTabState(tab, { choice: "third" });
    // The pin holds the second choice, so the third counts as a different comparison.
    expect(canPin()).toBe(true);
    stop();
    expect(canPin()).toBe(false);

    await expect.poll(requests.list).toHaveLength(1);
    // Empties the store, so that the pin found below can only have come from the backend.
    useComparePins.setState({ pins: [] });
    await loadComparePins();
    const [pin] = useComparePins.getState().pins;
    openComparePin(pin!);
    const { activeId, getTab } = useWorkspaceStore.getState();
    expect(getTab(activeId!)).toMatchObject({ kind: "comparison", state: { choice: "second" } });

    unpin(pin!);
    await expect.poll(requests.list).toEqual([]);
});
