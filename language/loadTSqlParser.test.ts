import { expect, test } from "vitest";
import { createLoader } from "./loadTSqlParser.ts";

test("all callers share one load, and only a failure is retried", async () => {
    const failure = new Error("no such file");
    const outcomes = [Promise.reject(failure), Promise.resolve({ name: "parser" })];
    const load = createLoader(() => outcomes.shift()!);
    const waiting = [load(), load()];
    // A caller that gets the failure may try again at once.
    const again = waiting[0]!.catch(load);
    expect(await Promise.allSettled(waiting)).toEqual([
        { status: "rejected", reason: failure },
        { status: "rejected", reason: failure },
    ]);
    expect(await again).toBe(await load());
});
