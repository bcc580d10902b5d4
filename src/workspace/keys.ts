const platform = typeof navigator === "undefined" ? "" : navigator.platform;
export const onMac = platform.startsWith("Mac");
export const onWindows = platform.startsWith("Win");

const macSigns: Partial<Record<string, string>> = { Ctrl: "⌘", Shift: "⇧", Alt: "⌥" };

/** Macs have no Break key, and their programs use this one instead. */
const stopKeys = { written: "Alt+Break", onMac: "Ctrl+." };

/**
 * Returns keys with the names on the user's keyboard. Commands write them with "Ctrl", which is the Command key on a Mac, except in
 * Ctrl+Tab.
 */
export function shownKeys(keys: string): string {
    const shown = keys.replaceAll("Arrow", "");
    if (!onMac) {
        return shown;
    }
    // A plus sign after another one is the key itself.
    const names = (keys === stopKeys.written ? stopKeys.onMac : shown).split(/(?<!^|\+)\+/);
    return names.map((name) => (name === "Ctrl" && names.includes("Tab") ? "⌃" : (macSigns[name] ?? name))).join("");
}

type Pressed = Pick<KeyboardEvent, "key" | "code" | "ctrlKey" | "metaKey" | "shiftKey" | "altKey">;

/** Returns the pressed keys in the form that commands use. */
export function keysOf({ key, code, ctrlKey, metaKey, shiftKey, altKey }: Pressed): string {
    // Ctrl+Tab is the same on all systems.
    const command = onMac && key !== "Tab" ? metaKey : ctrlKey;
    // On a Mac, Alt turns letters into other characters, and Russian or Greek keyboards have no Latin letters. The key's position counts
    // then.
    const isElsewhere = altKey || (command && key.length === 1 && key > "~");
    const written = isElsewhere && /^(Key|Digit)./.test(code) ? code.slice(-1) : key.length === 1 ? key.toUpperCase() : key;
    // One key with three names. Its name depends on the modifier keys.
    const name = written === "Pause" || written === "Cancel" ? "Break" : written;
    const keys = [command && "Ctrl", altKey && "Alt", shiftKey && "Shift", name].filter(Boolean).join("+");
    return onMac && keys === stopKeys.onMac ? stopKeys.written : keys;
}

/** Keys that would reload or leave the page, or open one of the browser's own windows. Here they run a command or do nothing. */
const keysOfBrowser = new Set(
    `F1 F3 F5 F7 F11 F12 Ctrl+F5 Shift+F5 Alt+ArrowLeft Alt+ArrowRight Alt+Home Ctrl+D Ctrl+E Ctrl+G Ctrl+H Ctrl+J Ctrl+K Ctrl+L Ctrl+M Ctrl+N Ctrl+O
    Ctrl+P Ctrl+R Ctrl+S Ctrl+T Ctrl+U Ctrl+W Ctrl+F4 Ctrl+F Ctrl+Shift+A Ctrl+Shift+B Ctrl+Shift+C Ctrl+Shift+D Ctrl+Shift+Delete Ctrl+Shift+G Ctrl+Shift+I
    Ctrl+Shift+J Ctrl+Shift+K Ctrl+Shift+M Ctrl+Shift+N Ctrl+Shift+O Ctrl+Shift+P Ctrl+Shift+R Ctrl+Shift+S Ctrl+Shift+T Ctrl+Shift+U Ctrl+Shift+W`.split(
        /\s+/,
    ),
);

/** Some of these keys also search or go to a line in the editor, which handles them before the browser does. */
export const isKeyOfBrowser = (keys: string): boolean => keysOfBrowser.has(keys);
