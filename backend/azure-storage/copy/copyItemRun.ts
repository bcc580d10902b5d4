import { randomUUID } from "node:crypto";
import { setTimeout as wait } from "node:timers/promises";
import { serviceError } from "../serviceErrors.ts";
import { storageError, StorageRefusal, type StorageError } from "../storageErrors.ts";
import { nameOf } from "../storageItems.ts";
import type { ItemOutcome, ItemRun } from "../transfers/transferItemSeams.ts";
import type { CopiedItem } from "../transfers/transferManagerTypes.ts";
import type { CopySource, CopySourcePort, CopyTargetPort } from "./copyPort.ts";
import { copyPhase, growingName, readDestination } from "./copyStartPhase.ts";

/** A larger file isn't copied by one request (bytes). */
export const mostAtOnce = 256 * 1024 * 1024;

export interface CopyFacts {
    /** Tells this copy from others. */
    job: string;
    etag: string;
}

export interface CopyItemPorts {
    source: CopySourcePort;
    /** Missing where the service can't copy there by itself. */
    target?: CopyTargetPort;
    /** Reads the file here and writes it there. */
    throughHere: (item: CopiedItem, source: CopySource) => Promise<ItemOutcome>;
}

/** Between two questions how far a copy is (ms): the first pause, and the longest. */
const pauses = { first: 200, longest: 5000 };

/** The one service doesn't get to the other, or not to this file. */
const outOfReach = new Set(["CannotVerifyCopySource", "CopyAcrossAccountsNotSupported"]);
const codeOf = (error: unknown): string | undefined =>
    (error as { details?: { errorCode?: string } }).details?.errorCode ?? (error as { code?: string }).code;

/** Waits until the service has copied all of it. The copy itself goes on when nobody waits. */
async function follow(target: CopyTargetPort, path: string, run: ItemRun<CopyFacts>, tells: boolean): Promise<void> {
    let told = 0;
    for (let pause = pauses.first; ; pause = Math.min(2 * pause, pauses.longest)) {
        const { copy, size } = (await target.look(path, run.signal)) ?? {};
        if (copy?.state !== "pending" && copy?.state !== "success") {
            throw new StorageRefusal(
                storageError("unknown", `The service has ended the copy${copy?.why ? `: ${copy.why}` : ""}. Try it again.`),
            );
        }
        const done = copy.state === "success" ? size! : copy.done;
        if (tells) {
            run.progress(done - told);
            told = done;
        }
        if (copy.state === "success") {
            return;
        }
        await wait(pause, undefined, { signal: run.signal });
    }
}

async function copyLarge(
    address: string,
    source: CopySource,
    to: string,
    target: CopyTargetPort,
    run: ItemRun<CopyFacts>,
    { job }: CopyFacts,
    wasBroken: boolean,
): Promise<void> {
    const growing = growingName(to, job);
    const phase = wasBroken ? copyPhase(await readDestination(target, to, job, run.signal), to, job) : "begin";
    if (phase === "begin") {
        await target.begin(address, source, growing, true, run.signal);
    }
    if (phase === "begin" || phase === "follow") {
        await follow(target, growing, run, true);
    } else {
        run.progress(source.size);
    }
    if (phase !== "clear" && phase !== "done") {
        if (phase !== "settle") {
            const { tags, tier } = source;
            await target.begin(target.addressOf(growing), { tags, tier }, to, run.ifThere === "replace", run.signal);
        }
        await follow(target, to, run, false);
    }
    if (phase !== "done") {
        await target.remove(growing);
    }
}

/** Copies one file: on the service where it can, through this computer where it can't. */
export async function runCopyItem(
    item: CopiedItem,
    run: ItemRun<CopyFacts>,
    { source: from, target, throughHere }: CopyItemPorts,
): Promise<ItemOutcome> {
    const { path, to } = item;
    const { signal } = run;
    const source = await from.look(path, signal);
    if (!source) {
        throw new StorageRefusal(storageError("missing", `${nameOf(path)} is no longer there.`));
    }
    if (source.isArchived) {
        throw new StorageRefusal(
            storageError("conflict", "It lies in the archive and can't be read. Move it to another tier first, which takes hours."),
        );
    }
    if (!target || !from.addressOf) {
        return throughHere(item, source);
    }
    const broken = run.facts?.etag === source.etag ? run.facts : undefined;
    if (!broken && run.ifThere !== "replace" && (await target.look(to, signal))) {
        return run.ifThere === "skip" ? "skipped" : "there";
    }
    const facts = broken ?? { job: randomUUID(), etag: source.etag };
    try {
        const address = await from.addressOf(path);
        if (source.blobType !== "block" || source.size > mostAtOnce) {
            run.keep(facts, true);
            await copyLarge(address, source, to, target, run, facts, broken !== undefined);
            return "done";
        }
        run.keep(facts);
        try {
            await target.copyAtOnce(address, source, to, run.ifThere === "replace", signal);
        } catch (error) {
            // Nothing was there when it began: it is the copy, whose answer got lost.
            const isOurs = broken && (serviceError(error) as StorageError).category === "conflict";
            if (!isOurs || (await target.look(to, signal))?.size !== source.size) {
                throw error;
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
