/*
 * Works out what pasting files and folders would do, with nothing but reads. planCopy first
 * settles a target path for each given path, then looks up the single files and walks the folders,
 * and passes each file it finds to one shared tally of bytes, name collisions, archived files and
 * unfit names. The target paths have to be settled before the counting, because existing files are
 * searched for beneath them.
 */
import { inOrder } from "../each.ts";
import { checkName } from "../files/sdkFileSharePort.ts";
import { wasChangedAfter } from "../serviceClock.ts";
import { storageError, StorageRefusal } from "../storageErrors.ts";
import { checkPath, isFolder, isSameHolder, nameOf, type StorageHolder, type StorageItem, type StorageProvider } from "../storageItems.ts";
import type { CopiedItem } from "../transfers/transferManagerTypes.ts";
import type { CopyPlan } from "./requests.ts";

/**
 * The most examples that firstThere and firstUnfit hold. Their counters go on beyond it.
 */
const mostNamed = 5;

/** "report copy.pdf", "report copy 2.pdf" */
function nameBeside(path: string, number: number): string {
    // Only the last ending is split off: "a.tar.gz" becomes "a.tar copy.gz", and the folder
    // "docs/" becomes "docs copy/". A name such as ".env" has nothing before its dot, so nothing
    // matches and the addition goes to the end: ".env copy".
    const [, start = path, ending = ""] = /^(.*[^/])((?:\.[^./]{1,10})|\/)$/s.exec(path) ?? [];
    return `${start} copy${number > 1 ? ` ${number}` : ""}${ending}`;
}

function isFit(kind: StorageHolder["kind"], path: string): boolean {
    try {
        (kind === "share" ? checkName : checkPath)(path);
        return true;
    } catch {
        return false;
    }
}

/**
 * Returns the paths of all files in a folder, or of the one file. With `since`, only includes files that haven't changed since that time.
 */
export async function pathsAt(
    provider: Pick<StorageProvider, "look" | "walk">,
    holder: string,
    path: string,
    signal: AbortSignal,
    since?: number,
): Promise<Set<string>> {
    const there = new Set<string>();
    const top = await provider.look(holder, path, signal);
    // A single file is treated as a page with one item, and a missing path as an empty page, so
    // that the result is an empty set instead of an error.
    for await (const found of top?.kind === "folder" ? provider.walk(holder, path, signal) : [top ? [top] : []]) {
        found.filter(({ kind, changed }) => kind === "file" && !wasChangedAfter(changed, since)).forEach((item) => there.add(item.path));
    }
    return there;
}

/** Checks what a copy would do, before anything is written. */
export async function planCopy(
    wanted: { from: StorageHolder; paths: readonly string[]; to: StorageHolder; folder: string },
    providerOf: (holder: StorageHolder) => Promise<StorageProvider>,
    signal: AbortSignal,
    onProgress: (files: number) => Promise<void>,
): Promise<CopyPlan> {
    const { from, paths, to, folder } = wanted;
    const [source, target] = await Promise.all([providerOf(from), providerOf(to)]);
    const isWithin = isSameHolder(from, to);
    const isThroughHere = from.kind === "share" || to.kind === "share";
    const plan: CopyPlan = {
        from,
        items: [],
        files: 0,
        bytes: 0,
        there: 0,
        firstThere: [],
        archived: 0,
        unfit: 0,
        firstUnfit: [],
        isThroughHere,
    };

    // Target paths that this plan has already assigned. Without them, "a/x.txt" and "b/x.txt"
    // pasted into "c/" would both become "c/x.txt". The second one becomes "c/x copy.txt".
    const given = new Set<string>();
    async function targetOf(path: string): Promise<string> {
        // The content of a complete container goes into a folder with its name.
        const wanted = folder + (path === "" ? from.name : nameOf(path)) + (isFolder(path) ? "/" : "");
        // An item needs a new name if its original or another copied item already has this one.
        const isTaken = async (name: string): Promise<boolean> =>
            given.has(name) || (isWithin && name === path) || (name !== wanted && (await target.look(to.name, name, signal)) !== undefined);
        // The wanted name isn't looked up in the target: a file that is already there counts as a
        // collision and isn't avoided. Only invented names must be unused. Pasting "docs/a.txt"
        // into "docs/" gives "docs/a copy.txt", or "docs/a copy 2.txt" if that exists too.
        let free = wanted;
        for (let number = 1; await isTaken(free); number++) {
            free = nameBeside(wanted, number);
        }
        given.add(free);
        return free;
    }

    // One path after the other, since targetOf awaits between checking a name and reserving it. In
    // parallel, two items could get the same name.
    for (const path of paths) {
        if (isWithin && isFolder(path) && folder.startsWith(path)) {
            throw new StorageRefusal(
                storageError("conflict", `${nameOf(path) || from.name} can't be copied into itself. Choose another folder.`),
            );
        }
        plan.items.push({ path, to: await targetOf(path) });
    }
    const add = (item: StorageItem, own: string, there: ReadonlySet<string>): void => {
        plan.files++;
        plan.bytes += item.size ?? 0;
        plan.archived += Number(item.tier === "Archive");
        for (const [isSo, count, first] of [
            [there.has(own), "there", "firstThere"],
            [!isFit(to.kind, own), "unfit", "firstUnfit"],
        ] as const) {
            // The counter rises with every match, but only the counts 0 to 4 before the increase
            // add an example. Examples are relative to the target folder.
            if (isSo && plan[count]++ < mostNamed) {
                plan[first].push(own.slice(folder.length));
            }
        }
    };
    const files = plan.items.filter(({ path }) => !isFolder(path));
    const lookAt = async ({ path, to: goal }: CopiedItem) =>
        [goal, await pathsAt(target, to.name, goal, signal), await source.look(from.name, path, signal)] as const;
    for await (const found of inOrder(files, lookAt)) {
        // A file that was deleted after it had been copied isn't counted, but its item stays in
        // the plan.
        found.forEach(([goal, there, file]) => file?.kind === "file" && add(file, goal, there));
        await onProgress(plan.files);
    }
    for (const { path, to: goal } of plan.items.filter((item) => isFolder(item.path))) {
        const there = await pathsAt(target, to.name, goal, signal);
        for await (const page of source.walk(from.name, path, signal)) {
            // Replaces the start of the path: with "a/docs/" going to "b/docs/", the file
            // "a/docs/x/y.txt" is counted as "b/docs/x/y.txt".
            page.filter(({ kind }) => kind === "file").forEach((file) => add(file, goal + file.path.slice(path.length), there));
            await onProgress(plan.files);
        }
    }
    // An empty folder is a valid thing to copy, so finding no files is only an error if no folder
    // was given.
    if (plan.files === 0 && paths.every((path) => !isFolder(path))) {
        throw new StorageRefusal(storageError("missing", "What you copied no longer exists. Copy it again."));
    }
    return plan;
}
