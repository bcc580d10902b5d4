/*
 * Checks how a single file is copied, with an imitation of the service in memory instead of a real
 * one. `slowService` holds the blobs and records each copy begun, and the tests replace some of
 * its methods to refuse, to report a conflict or to break off. They cover a file found under the
 * target's name after an interruption, cases in which a file must go through this computer, and a
 * large copy that continues from the facts it kept.
 */
import { expect, test } from "vitest";
import { mostAtOnce, runCopyItem, type CopyFacts } from "./copyItemRun.ts";
import type { CopyDestination, CopySource, CopyTargetPort } from "./copyPort.ts";

/**
 * With twice `mostAtOnce`, the file is too large for one step, and two polls complete it: the
 * first leaves it pending at half, the second reaches the full size.
 */
const source: CopySource = {
    size: 2 * mostAtOnce,
    etag: '"1"',
    contentType: "text/plain",
    metadata: {},
    blobType: "block",
    isArchived: false,
};

/** A service whose copies take longer than one poll, like those of large files between accounts. */
function slowService() {
    const blobs = new Map<string, CopyDestination>();
    const begun: string[] = [];
    const target: CopyTargetPort = {
        // Each look moves a pending copy forward, so it advances only while someone asks.
        async look(path) {
            const blob = blobs.get(path);
            if (blob?.copy?.state === "pending") {
                blob.copy.done += mostAtOnce;
                blob.copy.state = blob.copy.done >= source.size ? "success" : "pending";
            }
            return blob && structuredClone(blob);
        },
        async begin(address, _, to, mayReplace) {
            if (blobs.has(to) && !mayReplace) {
                throw new Error(`${to} already exists.`);
            }
            begun.push(to);
            const copy = { id: String(begun.length), state: "pending", from: address.replace("at:", ""), done: 0 } as const;
            blobs.set(to, { type: "block", size: source.size, copy });
        },
        copyAtOnce: () => Promise.reject(new Error("It is too large.")),
        addressOf: (path) => `at:${path}`,
        isKept: async () => false,
        stop: async () => {},
        async remove(path) {
            blobs.delete(path);
        },
    };
    return { blobs, begun, target };
}

test("a file with the name of an interrupted copy counts as the copy only if it has the same content", async () => {
    const small = { ...source, size: 5 };
    const outcomes: Record<string, unknown> = {};
    // Each case has the target's sum, if any, and what a comparison of the content would say. The
    // source's sum is 1. In the first two cases the comparison would give the opposite answer,
    // which shows that the sums decide when both sides have one.
    for (const [name, there, isSame] of [
        ["same sum", { sum: "1" }, false],
        ["other sum", { sum: "2" }, true],
        ["no sum, same content", {}, true],
        ["no sum, other content", {}, false],
    ] as const) {
        // The service answers like this if the earlier attempt had completed the copy without
        // recording it, but also if another file has taken the name.
        const conflict = Object.assign(new Error("It is there."), { statusCode: 409, code: "BlobAlreadyExists" });
        const target: CopyTargetPort = {
            ...slowService().target,
            look: async () => ({ type: "block", size: 5, ...there }),
            copyAtOnce: () => Promise.reject(conflict),
        };
        outcomes[name] = await runCopyItem(
            { path: "small", to: "copy" },
            {
                signal: new AbortController().signal,
                ifThere: "ask",
                isAgain: true,
                facts: { job: "1", etag: small.etag },
                keep: () => {},
                progress: () => {},
                repeat: (part) => part(),
            },
            {
                source: { look: async () => ({ ...small, sum: "1" }), addressOf: async () => "at:small" },
                target,
                throughHere: () => Promise.reject(new Error("The service can copy it.")),
                isCopy: async () => isSame,
            },
        );
    }
    expect(outcomes).toEqual({
        "same sum": "done",
        "other sum": "there",
        "no sum, same content": "done",
        "no sum, other content": "there",
    });
});

/**
 * Returns a function, so that the promise is rejected only when the request is made, and not while
 * the cases are listed, where nothing would handle it.
 */
const refuse = (code: string) => () => Promise.reject(Object.assign(new Error("It can't."), { statusCode: 403, code }));

test.each([
    { why: "it can't reach the source", copyAtOnce: refuse("CannotVerifyCopySource") },
    { why: "the user can't sign addresses", addressOf: refuse("AuthorizationPermissionMismatch") },
    { why: "a temporary file could never be removed", size: source.size, isKept: async () => true },
])(
    "a file goes through this computer instead of being copied by the service if $why",
    async ({ size = 5, addressOf, copyAtOnce = refuse("InvalidInput"), isKept = async () => false }) => {
        const run = { signal: new AbortController().signal, ifThere: "replace", isAgain: false, facts: undefined } as const;
        const outcome = runCopyItem(
            { path: "file", to: "copy" },
            { ...run, keep: () => {}, progress: () => {}, repeat: (part) => part() },
            {
                source: { look: async () => ({ ...source, size }), addressOf: addressOf ?? (async () => "at:file") },
                target: { ...slowService().target, copyAtOnce, isKept },
                // `skipped` serves as a mark here: it shows that the result came from this way.
                throughHere: async () => "skipped",
                isCopy: async () => false,
            },
        );
        expect(await outcome).toBe("skipped");
    },
);

test("a large copy that is interrupted at any request continues without starting again", async () => {
    for (let broken = 1; broken < 12; broken++) {
        const { blobs, begun, target } = slowService();
        let facts: CopyFacts | undefined;
        const run = (questions: number): Promise<unknown> => {
            let left = questions;
            const ask =
                <Given extends unknown[], Answer>(work: (...given: Given) => Promise<Answer>) =>
                async (...given: Given): Promise<Answer> => {
                    // The request after the allowed ones fails, so the rounds break off after 1 to
                    // 11 successful requests. Infinity stays Infinity when it is reduced, so the
                    // second run never breaks off.
                    if (left-- === 0) {
                        throw new Error("The process has ended.");
                    }
                    return work(...given);
                };
            const port = { ...target, look: ask(target.look), begin: ask(target.begin), remove: ask(target.remove) };
            return runCopyItem(
                { path: "large", to: "copy" },
                {
                    signal: new AbortController().signal,
                    ifThere: "ask",
                    isAgain: questions === Infinity,
                    facts,
                    // The facts outlive the first run, like a stored record, and the second
                    // continues from them.
                    keep: (kept) => (facts = kept),
                    progress: () => {},
                    repeat: (part) => part(),
                },
                {
                    source: { look: async () => source, addressOf: async () => "at:large" },
                    target: port,
                    throughHere: () => Promise.reject(new Error("The service can copy it.")),
                    isCopy: () => Promise.reject(new Error("It is too large.")),
                },
            );
        };
        // The first run may fail, or finish if it needs no more requests than allowed. Either way
        // the second must report the file as done.
        await run(broken).catch(() => {});
        expect(await run(Infinity)).toBe("done");
        expect([...blobs.keys()], `broken off at question ${broken}`).toEqual(["copy"]);
        expect(blobs.get("copy")!.copy!.state).toBe("success");
        // Both runs together began one copy under a temporary name, so the second took up the copy
        // of the first instead of starting another.
        expect(begun.filter((path) => path !== "copy")).toHaveLength(1);
    }
}, 30_000);
