import { randomUUID } from "node:crypto";
import { growingName } from "../growingName.ts";
import { serviceError } from "../serviceErrors.ts";
import { storageError, StorageRefusal, type StorageError } from "../storageErrors.ts";
import { nameOf } from "../storageItems.ts";
import type { ItemOutcome, ItemRun } from "../transfers/transferItemSeams.ts";
import type { CopiedItem } from "../transfers/transferManagerTypes.ts";
import type { CopySource, CopySourcePort, CopyTargetPort } from "./copyPort.ts";
import { copyPhase, readDestination } from "./copyStartPhase.ts";
import { discardGrowing, followCopy } from "./followCopy.ts";

/** Larger files can't be copied by a single request. In bytes. */
export const mostAtOnce = 256 * 1024 * 1024;

export interface CopyFacts {
    /** Distinguishes this copy from others. */
    job: string;
    etag: string;
}

export interface CopyItemPorts {
    source: CopySourcePort;
    /** Missing if the service can't copy to this place by itself. */
    target?: CopyTargetPort;
    /** Copies the file through this computer. */
    throughHere: (item: CopiedItem, source: CopySource) => Promise<ItemOutcome>;
    /** Compares the contents of the source and the existing file. */
    isCopy: (source: CopySource) => Promise<boolean>;
}

/** The errors if one service can't access the other, or not this file. */
const outOfReach = new Set(["CannotVerifyCopySource", "CopyAcrossAccountsNotSupported"]);
const codeOf = (error: unknown): string | undefined =>
    (error as { details?: { errorCode?: string } }).details?.errorCode ?? (error as { code?: string }).code;

const categoryOf = (error: unknown): string => (serviceError(error) as StorageError).category;
const isConflict = (error: unknown): boolean => categoryOf(error) === "conflict";

/** Copies to a temporary name first. The service then copies the complete file to its final name. */
async function copyLarge(
    address: string,
    source: CopySource,
    to: string,
    target: CopyTargetPort,
    run: ItemRun<CopyFacts>,
    { job }: CopyFacts,
    wasBroken: boolean,
): Promise<ItemOutcome> {
    const { signal, ifThere } = run;
    const growing = growingName(to, job);
    const destination = wasBroken ? await readDestination(target, to, job, signal) : undefined;
    const phase = destination ? copyPhase(destination, to, job) : "begin";
    if (phase === "begin") {
        const there = destination ? destination.own : await target.look(to, signal);
        if (there && there.type !== source.blobType) {
            // The service would only refuse it at the end, after copying everything.
            throw new StorageRefusal(
                storageError(
                    "conflict",
                    `There is already a blob of the type "${there.type}", which a blob of another type can't replace. Delete it first.`,
                ),
            );
        }
        await target.begin(address, source, growing, true, signal);
    }
    if (phase === "begin" || phase === "follow") {
        await followCopy(target, growing, signal, run.progress);
    } else {
        run.progress(source.size, "before");
    }
    if (phase === "begin" || phase === "follow" || phase === "name") {
        const { tags, tier } = source;
        try {
            await target.begin(target.addressOf(growing), { tags, tier }, to, ifThere === "replace", signal);
        } catch (error) {
            if (ifThere === "replace" || !isConflict(error) || !(await target.look(to, signal))) {
                throw error;
            }
            // A file with this name was created in the meantime. The copy waits for the user's answer.
            if (ifThere === "skip") {
                await target.remove(growing);
            }
            return ifThere === "skip" ? "skipped" : "there";
        }
    }
    if (phase !== "clear" && phase !== "done") {
        await followCopy(target, to, signal);
    }
    if (phase !== "done") {
        await target.remove(growing);
    }
    return "done";
}

/** Copies one file: on the service if possible, otherwise through this computer. */
export async function runCopyItem(
    item: CopiedItem,
    run: ItemRun<CopyFacts>,
    { source: from, target, throughHere, isCopy }: CopyItemPorts,
): Promise<ItemOutcome> {
    const { path, to } = item;
    const { signal, ifThere } = run;
    const source = await from.look(path, signal);
    if (!source) {
        throw new StorageRefusal(storageError("missing", `${nameOf(path)} no longer exists.`));
    }
    if (source.isArchived) {
        throw new StorageRefusal(
            storageError("conflict", "It is in the archive and can't be read. Move it to another tier first, which takes hours."),
        );
    }
    if (!target || !from.addressOf) {
        return throughHere(item, source);
    }
    if (run.facts && run.facts.etag !== source.etag) {
        // The source has changed since, so the part that has been copied is useless.
        await discardGrowing(target, to, run.facts.job);
        run.keep(undefined);
    }
    const broken = run.facts?.etag === source.etag ? run.facts : undefined;
    if (!broken && ifThere !== "replace" && (await target.look(to, signal))) {
        return ifThere === "skip" ? "skipped" : "there";
    }
    let address: string;
    try {
        address = await from.addressOf(path);
    } catch (error) {
        if (categoryOf(error) === "denied") {
            // Someone who may only use this container can read its files, but not sign their addresses for the service.
            return throughHere(item, source);
        }
        throw error;
    }
    const facts = broken ?? { job: randomUUID(), etag: source.etag };
    try {
        if (source.blobType !== "block" || source.size > mostAtOnce) {
            if (source.blobType === "block" && !broken && (await target.isKept())) {
                return await throughHere(item, source);
            }
            run.keep(facts, true);
            return await copyLarge(address, source, to, target, run, facts, broken !== undefined);
        }
        run.keep(facts);
        try {
            await target.copyAtOnce(address, source, to, ifThere === "replace", signal);
        } catch (error) {
            const there = ifThere !== "replace" && isConflict(error) ? await target.look(to, signal) : undefined;
            if (!there) {
                throw error;
            }
            // Nothing was there when the copy began. This file may be the copy, if the answer was lost.
            const isOurs = there.sum && source.sum ? () => there.sum === source.sum : () => isCopy(source);
            if (!broken || there.size !== source.size || !(await isOurs())) {
                run.keep(undefined);
                return ifThere === "skip" ? "skipped" : "there";
            }
        }
        run.progress(source.size);
        return "done";
    } catch (error) {
        if (outOfReach.has(codeOf(error) ?? "")) {
            return throughHere(item, source);
        }
        throw error;
    }
}
