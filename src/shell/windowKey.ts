/** What the program gives to the page of its own window alone, for the address of its back end. Nothing in any other browser. */
export function windowKey(): string {
    const own = globalThis as { pelquinWindow?: string };
    const key = own.pelquinWindow;
    delete own.pelquinWindow;
    return key === undefined ? "" : `?window=${key}`;
}
