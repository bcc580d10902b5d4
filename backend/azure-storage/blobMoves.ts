import { setMaxListeners } from "node:events";
import type { Blob, BlobPort } from "./blobPort.ts";
import { each } from "./each.ts";
import { serviceError } from "./serviceErrors.ts";
import { storageError, StorageRefusal } from "./storageErrors.ts";
import { isFolder, nameOf } from "./storageItems.ts";

/** The number of blobs that a message names. */
const mostNamed = 3;

/** Each blob takes several requests, and distant services need a while for each of them. */
const movedAtOnce = 32;

const refuse = (message: string): never => {
    throw new StorageRefusal(storageError("conflict", message));
};

const named = (names: readonly string[]): string =>
    names.slice(0, mostNamed).join(", ") + (names.length > mostNamed ? ` and ${(names.length - mostNamed).toLocaleString("en")} more` : "");

/** Returns all blobs to move. Before anything has changed, refuses a move that would lose something or couldn't be completed. */
async function blobsToMove(port: BlobPort, container: string, from: string, signal: AbortSignal): Promise<Blob[]> {
    const found: Blob[] = [];
    for await (const page of port.all(container, from, signal, "snapshots")) {
        found.push(...page.filter(({ name }) => isFolder(from) || name === from));
        if (!isFolder(from) && page.some(({ name }) => name > from)) {
            break;
        }
    }
    const problems: [wrong: (blob: Blob) => unknown, what: string][] = [
        [({ isSnapshot }) => isSnapshot, "has snapshots, which would be lost. Delete them first, or copy the item instead"],
        [({ isLeased }) => isLeased, "is leased, which prevents the deletion after copying. End the lease first"],
        [({ tier }) => tier === "Archive", "is in the archive, which can't be copied from. Choose another tier first, which takes hours"],
    ];
    for (const [isWrong, what] of problems) {
        const wrong = [...new Set(found.filter(isWrong).map(({ name }) => name))];
        if (wrong.length > 0) {
            const text = wrong.length === 1 ? what : what.replace(/^\w+/, (verb) => (verb === "is" ? "are" : "have"));
            refuse(`${nameOf(from)} wasn't moved: ${named(wrong)} ${text}.`);
        }
    }
    return found.length > 0 ? found : refuse(`${from} no longer exists. Refresh the list.`);
}

/**
 * Returns the copies that an interrupted move has left under the new name, so that this one can continue. Refuses if anything else is
 * there: a blob that the service didn't copy from the matching original, or one that is still being copied.
 */
async function copiesLeft(port: BlobPort, container: string, from: string, to: string, signal: AbortSignal): Promise<Map<string, Blob>> {
    const left = new Map<string, Blob>();
    for await (const page of port.all(container, to, signal, "snapshots")) {
        for (const blob of page.filter(({ name }) => isFolder(to) || name === to)) {
            if (blob.copiedFrom !== from + blob.name.slice(to.length)) {
                refuse(`${to} already exists. Choose another name.`);
            }
            left.set(blob.name, blob);
        }
        if (!isFolder(to) && page.some(({ name }) => name > to)) {
            break;
        }
    }
    return left;
}

/** A request is repeated if its answer gets lost, and then refused because the blob is gone. */
async function removeSurely(port: BlobPort, container: string, { name, etag }: Blob): Promise<void> {
    try {
        await port.remove(container, name, etag);
    } catch (error) {
        const isGone = port.look(container, name, new AbortController().signal).then((blob) => blob === undefined);
        if (!(await isGone.catch(() => false))) {
            throw error;
        }
    }
}

/**
 * Renames a blob, or everything in a folder. The service can't, so each blob is copied and its copy checked. The originals are deleted only
 * when all copies exist. If one fails before that, the copies are removed. If the program was closed in between, the same move continues.
 */
export async function moveBlobs(
    port: BlobPort,
    container: string,
    from: string,
    to: string,
    signal: AbortSignal,
    onProgress: (done: number) => void,
): Promise<void> {
    // Each running request adds a listener.
    setMaxListeners(0, signal);
    if (isFolder(from) && to.startsWith(from)) {
        refuse(`${from} can't be moved into itself. Choose another folder.`);
    }
    if (await port.isKept(container)) {
        refuse(
            `${nameOf(from)} wasn't moved: a policy of ${container} prevents deletions, so everything would exist twice. Copy it instead.`,
        );
    }
    const left = await copiesLeft(port, container, from, to, signal);
    const originals = await blobsToMove(port, container, from, signal);
    const goalOf = ({ name }: Blob): string => to + name.slice(from.length);
    for (const original of originals) {
        const before = left.get(goalOf(original));
        if (before && (before.size !== original.size || before.changed! < original.changed!)) {
            // The user may have made this copy to keep the earlier content.
            refuse(`${before.name} already exists, with an earlier content of ${original.name}. Delete it, or choose another name.`);
        }
    }
    const copies: Blob[] = [];
    let done = 0;
    try {
        await each(
            originals,
            async (original) => {
                signal.throwIfAborted();
                const name = goalOf(original);
                const before = left.get(name);
                // Times are in whole seconds, so the original may have changed again within the same second.
                if (!before || before.changed === original.changed) {
                    await (before && port.remove(container, name, before.etag));
                    const copy = await port.copy(container, original, name, signal);
                    copies.push(copy);
                    if (copy.size !== original.size) {
                        refuse(`The copy of ${original.name} has ${copy.size} bytes instead of ${original.size}.`);
                    }
                }
                onProgress(++done);
            },
            movedAtOnce,
        );
    } catch (error) {
        await each(copies, (copy) => removeSurely(port, container, copy), movedAtOnce).catch(() =>
            refuse(`${(serviceError(error) as Error).message} Everything is still in ${from}, and some copies are in ${to}.`),
        );
        throw error;
    }

    const kept: string[] = [];
    let reason = "";
    await each(
        originals,
        async (original) => {
            try {
                signal.throwIfAborted();
                await removeSurely(port, container, original);
            } catch (error) {
                kept.push(original.name);
                reason ||= (serviceError(error) as Error).message;
            }
        },
        movedAtOnce,
    );
    if (kept.length > 0) {
        refuse(`Everything has been copied to ${to}, but these still exist at the old place, too: ${named(kept)}. ${reason}`);
    }
}
