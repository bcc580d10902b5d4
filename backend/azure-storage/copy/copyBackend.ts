/*
 * Supplies the steps with which a transfer copies files and folders between two places. `plan`
 * turns an order into items with their target paths, `run` copies one of them, and `cleanUp`
 * removes what an unfinished one left. A file is copied by the service itself where possible, and
 * otherwise read and sent through this computer. The facts kept from an earlier attempt have a
 * different shape for each way, which decides how the file continues and how it is cleaned up.
 */
import { copiedTree, copyFolder } from "../copiedTree.ts";
import { each, inOrder } from "../each.ts";
import { isFolder, type StorageHolder } from "../storageItems.ts";
import type { SendFacts, SendFile } from "../transfers/sendFile.ts";
import type { TransferBackend, TransferItem } from "../transfers/transferItemSeams.ts";
import type { CopiedItem, CopyOrder } from "../transfers/transferManagerTypes.ts";
import type { TypedRunDeps } from "../upload-options/typedRunDeps.ts";
import { pathsAt } from "./copyPlanning.ts";
import { runCopyItem, type CopyFacts } from "./copyItemRun.ts";
import type { CopySource, CopySourcePort, CopyTargetPort } from "./copyPort.ts";
import { discardGrowing } from "./followCopy.ts";

interface CopyItem extends TransferItem, CopiedItem {
    etag?: string;
}

/** In bytes. */
const comparedAtOnce = 4 * 1024 * 1024;

export interface CopyDeps extends TypedRunDeps {
    sourceOf: (holder: StorageHolder) => Promise<CopySourcePort>;
    /** Whether files there can have tags. */
    hasTags: (holder: StorageHolder) => Promise<boolean>;
    /** Returns nothing if the service can't copy by itself. */
    targetOf: (holder: StorageHolder) => Promise<CopyTargetPort | undefined>;
    sendFile: SendFile;
}

const isSent = (facts: CopyFacts | SendFacts | undefined): facts is SendFacts => facts !== undefined && "stamp" in facts;

/** Copies files and folders to any place, including other accounts and services. */
export function createCopyBackend(deps: CopyDeps): TransferBackend<CopyOrder, CopyItem, CopyFacts | SendFacts> {
    const { providerOf, writerOf, sendFile } = deps;
    /** One port for each order, since it signs the source once for all files. */
    const sources = new WeakMap<CopyOrder, Promise<CopySourcePort>>();
    // Stores the promise rather than its result, so that files running at once share one request.
    // A failed one is forgotten, and the next file asks again, while callers still get the error.
    // Only the same order object finds its port.
    function sourceOf(order: CopyOrder): Promise<CopySourcePort> {
        const source = sources.get(order) ?? deps.sourceOf(order.from);
        source.catch(() => sources.delete(order));
        sources.set(order, source);
        return source;
    }

    return {
        atOnce: 16,
        async *plan({ from, to: holder, items, ifThere, looked }, signal) {
            const provider = await providerOf(from);
            async function targetsOf({ path: top, to }: CopiedItem): Promise<(item: Omit<CopyItem, "to">) => CopyItem> {
                // Looks for existing targets only if they will be replaced. Otherwise `isFree` is
                // left out rather than set to false, since nothing is known.
                const there = ifThere === "replace" ? await pathsAt(await providerOf(holder), holder.name, to, signal, looked) : undefined;
                return (item) => {
                    // With `a/` copied to `b/a/`, the path `a/deep/x` gives `b/a/` plus `deep/x`.
                    // For a single file nothing remains after `top`, so the goal is `to` itself.
                    const goal = to + item.path.slice(top.length);
                    return { ...item, to: goal, ...(there && { isFree: !there.has(goal) }) };
                };
            }
            yield* inOrder(
                items.filter(({ path }) => !isFolder(path)),
                async (item) => {
                    const [withTarget, file] = await Promise.all([targetsOf(item), provider.look(from.name, item.path, signal)]);
                    // A file that has gone stays in the plan, with size 0 and no etag.
                    return withTarget({ path: item.path, size: file?.size ?? 0, etag: file?.etag });
                },
            );
            for (const item of items.filter(({ path }) => isFolder(path))) {
                const withTarget = await targetsOf(item);
                for await (const found of copiedTree(provider, from.name, item.path, signal)) {
                    yield found.map(({ path, size = 0, etag }) => withTarget({ path, size, etag }));
                }
            }
        },
        async run(order, item, run) {
            const { from, to } = order;
            if (isFolder(item.path)) {
                return copyFolder(await providerOf(to), to.name, item.to, run.signal);
            }
            const throughHere = async (_: CopiedItem, source: CopySource) => {
                const provider = await providerOf(from);
                const { size, etag } = source;
                const file = {
                    size,
                    stamp: etag,
                    // The caller gives a length, but the provider expects the end of the range.
                    // The etag ties each part to the same version of the file.
                    read: (at: number, length: number, signal: AbortSignal, into?: Buffer) =>
                        provider.read(from.name, item.path, at, at + length, etag, signal, { into }),
                    // Each part was read with this etag, so nothing can have changed.
                    check: async () => {},
                    close: async () => {},
                };
                // Facts of a copy by the service say nothing about sent parts, so sending then
                // starts without any.
                const facts = isSent(run.facts) ? run.facts : undefined;
                return sendFile(file, to, item.to, source, { ...run, facts });
            };
            // Compares in steps of 4 MiB and stops at the first difference, so a large file isn't
            // held in memory as a whole. A file of 9 MiB takes three steps, the last of 1 MiB. An
            // empty file takes none and counts as equal.
            const isCopy = async (source: CopySource): Promise<boolean> => {
                const [provider, target] = await Promise.all([from, to].map(providerOf));
                for (let at = 0; at < source.size; at += comparedAtOnce) {
                    const end = Math.min(source.size, at + comparedAtOnce);
                    const [own, other] = await Promise.all([
                        provider!.read(from.name, item.path, at, end, source.etag, run.signal),
                        target!.read(to.name, item.to, at, end, undefined, run.signal),
                    ]);
                    if (Buffer.compare(own!, other!) !== 0) {
                        return false;
                    }
                }
                return true;
            };
            const facts = isSent(run.facts) ? undefined : run.facts;
            try {
                const source = await sourceOf(order);
                // Drops the tags if the target can't have them. The question is asked only for
                // files that have some.
                const look: CopySourcePort["look"] = async (...given) => {
                    const found = await source.look(...given);
                    return found?.tags && !(await deps.hasTags(to)) ? { ...found, tags: undefined } : found;
                };
                // A file already partly sent through this computer gets no target, so that it
                // continues that way.
                const target = isSent(run.facts) ? undefined : await deps.targetOf(to);
                return await runCopyItem(item, { ...run, facts }, { source: { ...source, look }, target, throughHere, isCopy });
            } catch (error) {
                // The account may have a new key, or the user may have signed in again.
                sources.delete(order);
                throw error;
            }
        },
        async cleanUp({ to }, { to: path }, facts) {
            if (isSent(facts)) {
                // The blob's type isn't known any more, so each type's unfinished file is removed.
                const types = to.kind === "share" ? (["block"] as const) : (["block", "append"] as const);
                await each(types, async (type) => (await writerOf(to, type, false)).discard(path, facts.job));
                return;
            }
            const target = await deps.targetOf(to);
            // Without a target, the service copies nothing there by itself, so there is no growing
            // blob to remove.
            if (target) {
                await discardGrowing(target, path, facts.job);
            }
        },
    };
}
