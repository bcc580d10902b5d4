const platform = typeof navigator === "undefined" ? "" : navigator.platform;
export const onMac = platform.startsWith("Mac");
export const onWindows = platform.startsWith("Win");

const macSigns: Partial<Record<string, string>> = { Ctrl: "⌘", Shift: "⇧", Alt: "⌥" };

/** No Mac has a key named Break, and its programs stop by this one. */
const stopKeys = { written: "Alt+Break", onMac: "Ctrl+." };

/** Keys as the user's keyboard names them. They are written with "Ctrl", which is the Command key on a Mac but for Ctrl+Tab. */
export function shownKeys(keys: string): string {
    const shown = keys.replaceAll("Arrow", "");
    if (!onMac) {
        return shown;
    }
    // A plus sign behind another one is a key.
    const names = (keys === stopKeys.written ? stopKeys.onMac : shown).split(/(?<!^|\+)\+/);
    return names.map((name) => (name === "Ctrl" && names.includes("Tab") ? "⌃" : (macSigns[name] ?? name))).join("");
}

type Pressed = Pick<KeyboardEvent, "key" | "code" | "ctrlKey" | "metaKey" | "shiftKey" | "altKey">;

/** What was pressed, written as commands write their keys. */
export function keysOf({ key, code, ctrlKey, metaKey, shiftKey, altKey }: Pressed): string {
    // Ctrl+Tab is the same everywhere.
    const command = onMac && key !== "Tab" ? metaKey : ctrlKey;
    // Alt makes other signs of the letters of a Mac, and Russian or Greek keys have none of ours: there the key's place counts.
    const isElsewhere = altKey || (command && key.length === 1 && key > "~");
    const written = isElsewhere && /^(Key|Digit)./.test(code) ? code.slice(-1) : key.length === 1 ? key.toUpperCase() : key;
    // One key with three names: what it sends depends on what else is held.
    const name = written === "Pause" || written === "Cancel" ? "Break" : written;
    const keys = [command && "Ctrl", altKey && "Alt", shiftKey && "Shift", name].filter(Boolean).join("+");
    return onMac && keys === stopKeys.onMac ? stopKeys.written : keys;
}

/**
 * Keys that would reload the page, leave it or open one of the browser's own windows. Each of them is a command of ours or
 * does nothing.
 */
const keysOfBrowser = new Set(
    `F1 F3 F5 F7 F11 F12 Ctrl+F5 Shift+F5 Alt+ArrowLeft Alt+ArrowRight Alt+Home Ctrl+D Ctrl+E Ctrl+G Ctrl+H Ctrl+J Ctrl+K Ctrl+L Ctrl+M Ctrl+N Ctrl+O
    Ctrl+P Ctrl+R Ctrl+S Ctrl+T Ctrl+U Ctrl+W Ctrl+F4 Ctrl+F Ctrl+Shift+A Ctrl+Shift+B Ctrl+Shift+C Ctrl+Shift+D Ctrl+Shift+Delete Ctrl+Shift+G Ctrl+Shift+I
    Ctrl+Shift+J Ctrl+Shift+K Ctrl+Shift+M Ctrl+Shift+N Ctrl+Shift+O Ctrl+Shift+P Ctrl+Shift+R Ctrl+Shift+S Ctrl+Shift+T Ctrl+Shift+U Ctrl+Shift+W`.split(
        /\s+/,
    ),
);

/** The editor finds and goes to lines by keys that are the browser's elsewhere; it takes them before the browser does. */
export const isKeyOfBrowser = (keys: string): boolean => keysOfBrowser.has(keys);
