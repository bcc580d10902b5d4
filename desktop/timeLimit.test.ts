/*
 * Checks that a signal from `withTimeLimit` still aborts when garbage is collected before its 100
 * ms are over.
 */
import { setFlagsFromString } from "node:v8";
import { runInNewContext } from "node:vm";
import { expect, test } from "vitest";
import { withTimeLimit } from "./timeLimit.ts";

test("a time limit survives garbage collection", async () => {
    setFlagsFromString("--expose-gc");
    // V8 adds `gc` only to contexts created after the flag is set, so it's taken from a new one.
    const clearMemory = runInNewContext("gc") as () => void;
    const signal = withTimeLimit(new AbortController().signal, 100);
    const passed = new Promise((resolve) => {
        signal.addEventListener("abort", resolve);
    });
    // New objects are kept until the next turn of the event loop.
    await new Promise(setImmediate);
    clearMemory();
    await passed;
    expect((signal.reason as Error).name).toBe("TimeoutError");
});
