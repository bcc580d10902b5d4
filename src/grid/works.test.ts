import { expect, test } from "vitest";
import { Stopped, Works, type Does } from "./works.ts";

test("all changes are made in order, however often other rows are requested in the meantime", async () => {
    const works = new Works();
    const done: string[] = [];
    const ends = new Map<string, () => void>();
    const begin = (does: Does, what: string): Promise<unknown> =>
        works
            .run(
                does,
                what,
                async (signal) => {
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
    expect([works.latest("arranges")?.what, works.latest("changes")]).toEqual(["second order", undefined]);
    for (const what of ["second order", "one", "copy", "two"]) {
        await expect.poll(() => ends.has(what)).toBe(true);
        ends.get(what)!();
    }
    await Promise.all(all);
    expect(done).toEqual(["second order", "one", "copy", "two"]);
    expect(works.has("arranges", "changes", "looks")).toBe(false);
});
