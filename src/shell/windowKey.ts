/** Returns the key for the back end's address. The program gives it only to its own window, so in any other browser it is empty. */
export function windowKey(): string {
    const own = globalThis as { pelquinWindow?: string };
    const key = own.pelquinWindow;
    delete own.pelquinWindow;
    return key === undefined ? "" : `?window=${key}`;
}
