import { randomUUID } from "node:crypto";
import { open, stat } from "node:fs/promises";
import { each } from "../each.ts";
import { serviceError } from "../serviceErrors.ts";
import { storageError, StorageRefusal, type StorageError } from "../storageErrors.ts";
import type { StorageHolder, StorageItem } from "../storageItems.ts";
import type { FileProperties, Known } from "../upload-options/blobTypesPort.ts";
import type { TypedRunDeps } from "../upload-options/typedRunDeps.ts";
import { tinyFile, type Slots } from "./slots.ts";
import type { ItemOutcome, ItemRun } from "./transferItemSeams.ts";

/** A file that goes to the service, from this computer or from elsewhere. */
export interface SentFile {
    size: number;
    /** Tells this content from any later one. */
    stamp: string;
    /** Rejects when there is less. They come into `into`, if that is given. */
    read(from: number, length: number, signal: AbortSignal, into?: Buffer): Promise<Uint8Array>;
    /** Rejects when it is no longer the one of the stamp. */
    check(): Promise<void>;
    close(): Promise<void>;
}

/** What goes on with a file that was broken off. */
export interface SendFacts {
    /** Tells this one's parts from those of others. */
    job: string;
    stamp: string;
    /** What was at the service when it began. */
    known: Known;
}

export type SendFile = (
    file: SentFile,
    to: StorageHolder,
    path: string,
    properties: FileProperties,
    run: ItemRun<SendFacts>,
) => Promise<ItemOutcome>;

/** Small files need no parts. */
const smallFile = 4 * 1024 * 1024;
const partsOfFile = 4;

const changedHere = (): StorageRefusal =>
    new StorageRefusal(
        storageError("conflict", "The file changed on this computer while it was sent. Try it again when nobody writes to it."),
    );

export async function openLocalFile(path: string): Promise<SentFile> {
    const stampNow = async (): Promise<{ size: number; stamp: string }> => {
        const { size, mtimeMs } = await stat(path);
        return { size, stamp: `${size} ${mtimeMs}` };
    };
    const { size, stamp } = await stampNow();
    const file = await open(path, "r");
    return {
        size,
        stamp,
        async read(from, length, _, bytes: Buffer = Buffer.allocUnsafe(length)) {
            const { bytesRead } = await file.read(bytes, 0, length, from);
            if (bytesRead < length) {
                throw changedHere();
            }
            return bytes;
        },
        async check() {
            if ((await stampNow()).stamp !== stamp) {
                throw changedHere();
            }
        },
        close: () => file.close(),
    };
}

/** Writes files to the service. One that was broken off goes on by what the service has of it. */
export function createSendFile({ providerOf, writerOf }: TypedRunDeps, slots: Slots): SendFile {
    /** What was broken off may have come to its end at the service. */
    async function isThereAlready(to: StorageHolder, path: string, bytes: Uint8Array, signal: AbortSignal): Promise<boolean> {
        const provider = await providerOf(to);
        const there = await provider.look(to.name, path, signal);
        return (
            there?.size === bytes.length
            && Buffer.compare(bytes, await provider.read(to.name, path, 0, bytes.length, there.etag, signal)) === 0
        );
    }

    return async (file, to, path, properties, run) => {
        const { size, stamp } = file;
        const { signal } = run;
        const broken = run.facts?.stamp === stamp ? run.facts : undefined;
        const writer = await writerOf(to, properties.blobType);
        const look = async (): Promise<StorageItem | undefined> => (await providerOf(to)).look(to.name, path, signal);
        const taken = run.ifThere === "skip" ? "skipped" : "there";
        const sendWhole = async (room?: (length: number) => Buffer): Promise<ItemOutcome> => {
            const bytes = await file.read(0, size, signal, room?.(size));
            await file.check();
            const facts = broken ?? { job: randomUUID(), stamp, known: run.ifThere === "replace" ? undefined : null };
            if (!broken || !(await isThereAlready(to, path, bytes, signal))) {
                if (writer.begin) {
                    // It leaves something behind when it is broken off.
                    run.keep(facts);
                }
                try {
                    await writer.write(path, facts.job, bytes, properties, facts.known, signal);
                } catch (error) {
                    // Most names are free, so nobody looks before.
                    if (run.ifThere === "replace" || (serviceError(error) as StorageError).category !== "conflict" || !(await look())) {
                        throw error;
                    }
                    if (run.isAgain && (await isThereAlready(to, path, bytes, signal))) {
                        run.progress(size);
                        return "done";
                    }
                    await writer.discard(path, facts.job);
                    return taken;
                }
            }
            run.progress(size);
            return "done";
        };
        if (size <= smallFile) {
            return size <= tinyFile ? sendWhole() : slots.within(sendWhole);
        }
        let facts = broken;
        if (!facts) {
            const there = await look();
            if (there && run.ifThere !== "replace") {
                return taken;
            }
            facts = { job: randomUUID(), stamp, known: there?.etag ?? null };
        }
        const { job, known } = facts;
        if (broken && (await writer.isFinished(path, job, signal))) {
            return "done";
        }
        run.keep(facts, true);

        const partSize = writer.partSizeOf(size);
        const lengthOf = (part: number): number => Math.min(partSize, size - part * partSize);
        const arrived = broken ? await writer.arrived(path, job, signal) : new Set<number>();
        if (arrived.size === 0) {
            await writer.begin?.(path, job, size, signal);
        }
        arrived.forEach((part) => run.progress(lengthOf(part)));
        const waiting = Array.from({ length: Math.ceil(size / partSize) }, (_, part) => part).filter((part) => !arrived.has(part));
        const send = (part: number): Promise<void> =>
            slots.within(async (room) => {
                signal.throwIfAborted();
                const bytes = await file.read(part * partSize, lengthOf(part), signal, room(lengthOf(part)));
                await writer.writePart(path, job, part, bytes, signal);
                run.progress(lengthOf(part));
            });
        await each(waiting, send, writer.isInOrder ? 1 : partsOfFile);
        try {
            await file.check();
        } catch (error) {
            await writer.discard(path, job);
            throw error;
        }
        await writer.finish(path, job, size, properties, known, signal);
        return "done";
    };
}
