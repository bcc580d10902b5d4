/*
 * Checks that requests arriving together share one load of their area, that a failed load is tried
 * again by the next request, and that a loaded area still refuses a channel it has no handler for.
 */
import { expect, test } from "vitest";
import { createHandlerTable } from "./handlers.ts";

test("an area is loaded once for simultaneous requests, and again after a failure", async () => {
    const table = createHandlerTable();
    let loads = 0;
    table.later("shop:", async () => {
        loads += 1;
        if (loads === 1) {
            throw new Error("The disk is gone.");
        }
        table.handle<{ open: () => string }>({ open: "shop:open" }, { open: () => "open" });
    });
    const call = { signal: new AbortController().signal, send: async () => {} };
    const ask = (): Promise<unknown> => table.answer(call, "shop:open", []);
    // Both requests start before the load fails, so both get its error and the counter stands at
    // 1.
    const failed = await Promise.allSettled([ask(), ask()]);
    expect(failed.map((one) => (one as PromiseRejectedResult).reason.message)).toEqual(["The disk is gone.", "The disk is gone."]);
    expect(await Promise.all([ask(), ask()])).toEqual(["open", "open"]);
    expect(loads).toBe(2);
    await expect(table.answer(call, "shop:close", [])).rejects.toThrow('Nothing in the back end answers "shop:close".');
});
