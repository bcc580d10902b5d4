/*
 * Checks how Works orders and replaces five overlapping operations. Each one stays open until the
 * test ends it or it is aborted, and enters its name in a list only if it wasn't aborted.
 */
import { expect, test } from "vitest";
import { Stopped, Works, type Does } from "./works.ts";

test("all changes are made in order, however often other rows are requested in the meantime", async () => {
    const works = new Works();
    const done: string[] = [];
    const ends = new Map<string, () => void>();
    // Accepts only Stopped as a failure, so Promise.all below also resolves for the operation that
    // is replaced.
    const begin = (does: Does, what: string): Promise<unknown> =>
        works
            .run(
                does,
                what,
                async (signal) => {
                    // The stored function both ends the operation and shows that it has begun.
                    await new Promise<void>((resolve) => {
                        ends.set(what, resolve);
                        signal.addEventListener("abort", () => resolve());
                    });
                    signal.throwIfAborted();
                    done.push(what);
                },
                () => {},
            )
            .catch((error: unknown) => expect(error).toBeInstanceOf(Stopped));
    const all = [begin("arranges", "first order"), begin("changes", "one"), begin("looks", "copy"), begin("changes", "two")];
    all.push(begin("arranges", "second order"));
    // The second order has replaced the first but waits for "one", so no arranging operation is
    // running. "two" is waiting as well, which leaves "one" as the latest change.
    expect([works.latest("arranges"), works.latest("changes")?.what]).toEqual([undefined, "one"]);
    for (const what of ["one", "two", "second order", "copy"]) {
        await expect.poll(() => ends.has(what)).toBe(true);
        ends.get(what)!();
    }
    await Promise.all(all);
    expect(done).toEqual(["one", "two", "second order", "copy"]);
    expect(works.has("arranges", "changes", "looks")).toBe(false);
});
