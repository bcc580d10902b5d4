/*
 * Checks both directions of the key names on a Mac: each written form must give the shown one, and
 * the matching key event must give the written form back.
 */
import { afterAll, expect, test, vi } from "vitest";

afterAll(() => vi.unstubAllGlobals());

test("on a Mac, keys are shown with their Mac names, and do what they show", async () => {
    vi.stubGlobal("navigator", { platform: "MacIntel" });
    // The module reads the platform once, while it loads, so the import has to follow the stub.
    const { keysOf, shownKeys } = await import("./keys.ts");
    const none = { code: "", ctrlKey: false, metaKey: false, shiftKey: false, altKey: false };
    for (const [keys, shown, pressed] of [
        ["Ctrl+Shift+P", "⌘⇧P", { key: "p", metaKey: true, shiftKey: true }],
        ["Ctrl+Tab", "⌃Tab", { key: "Tab", ctrlKey: true }],
        ["Ctrl++", "⌘+", { key: "+", metaKey: true }],
        ["Ctrl+Shift++", "⌘⇧+", { key: "+", metaKey: true, shiftKey: true }],
        ["Alt+Break", "⌘.", { key: ".", metaKey: true }],
        ["Ctrl+W", "⌘W", { key: "ц", code: "KeyW", metaKey: true }],
        ["F5", "F5", { key: "F5" }],
    ] as const) {
        expect([shownKeys(keys), keysOf({ ...none, ...pressed })]).toEqual([shown, keys]);
    }
});
