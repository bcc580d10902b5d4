import { randomUUID } from "node:crypto";
import { open, stat } from "node:fs/promises";
import { explained } from "../../files/problems.ts";
import { each } from "../each.ts";
import { serviceError } from "../serviceErrors.ts";
import { storageError, StorageRefusal, type StorageError } from "../storageErrors.ts";
import type { StorageHolder, StorageItem } from "../storageItems.ts";
import type { FileProperties, FileWriter, Known } from "../upload-options/blobTypesPort.ts";
import type { TypedRunDeps } from "../upload-options/typedRunDeps.ts";
import { tinyFile, type Slots } from "./slots.ts";
import { tellPart } from "./tellPart.ts";
import type { ItemOutcome, ItemRun } from "./transferItemSeams.ts";

/** A file to send to the service, from this computer or from another place. */
export interface SentFile {
    size: number;
    /** Identifies the content, to recognise later changes. */
    stamp: string;
    /** Rejects if the file is shorter. If `into` is given, the bytes are written there. */
    read(from: number, length: number, signal: AbortSignal, into?: Buffer): Promise<Uint8Array>;
    /** Rejects if the content no longer matches the stamp. */
    check(): Promise<void>;
    close(): Promise<void>;
}

/** What an interrupted upload needs to continue. */
export interface SendFacts {
    /** Distinguishes the parts of this upload from those of others. */
    job: string;
    stamp: string;
    /**
     * The etag of the existing file at the beginning, or null if there was none. Missing if it has changed in the meantime and has to be
     * read again.
     */
    known?: Exclude<Known, undefined>;
    /** The parts were sent to the place for files that replace others. They are still there even if the other file is deleted. */
    replaces?: boolean;
    /** All parts have arrived, and may already have been combined to the file. */
    isEnding?: boolean;
}

export type SendFile = (
    file: SentFile,
    to: StorageHolder,
    path: string,
    properties: FileProperties,
    run: ItemRun<SendFacts>,
) => Promise<ItemOutcome>;

/** Smaller files are sent in one request. */
const smallFile = 4 * 1024 * 1024;
const partsOfFile = 4;

const changedHere = (): StorageRefusal =>
    new StorageRefusal(
        storageError(
            "conflict",
            "The file changed on this computer while it was being uploaded. Try again when no program is writing to it.",
        ),
    );

export async function openLocalFile(path: string): Promise<SentFile> {
    const stampNow = async (): Promise<{ size: number; stamp: string }> => {
        const { size, mtimeMs } = await explained(path, () => stat(path));
        return { size, stamp: `${size} ${mtimeMs}` };
    };
    const { size, stamp } = await stampNow();
    const file = await explained(path, () => open(path, "r"));
    return {
        size,
        stamp,
        async read(from, length, _, bytes: Buffer = Buffer.allocUnsafe(length)) {
            const { bytesRead } = await explained(path, () => file.read(bytes, 0, length, from));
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

const isConflict = (error: unknown): boolean => (serviceError(error) as StorageError).category === "conflict";

/** Sends files to the service. An interrupted upload continues with the parts that have already arrived. */
export function createSendFile({ providerOf, writerOf }: TypedRunDeps, slots: Slots): SendFile {
    return async (file, to, path, properties, run) => {
        const { size, stamp } = file;
        const { signal, ifThere } = run;
        const provider = await providerOf(to);
        const look = (): Promise<StorageItem | undefined> => provider.look(to.name, path, signal);

        /** Another file has this name. Our parts wait for the user's answer. */
        async function leave(writer: FileWriter | undefined, facts: SendFacts | undefined): Promise<ItemOutcome> {
            if (ifThere === "skip" && writer && facts) {
                await writer.discard(path, facts.job);
            }
            return ifThere === "skip" ? "skipped" : "there";
        }

        async function sendWhole(facts: SendFacts | undefined, room?: (length: number) => Buffer): Promise<ItemOutcome> {
            const writer = await writerOf(to, properties.blobType, false);
            const bytes = await file.read(0, size, signal, room?.(size));
            await file.check();
            const { job } = (facts ??= { job: randomUUID(), stamp });
            /** Whether an earlier attempt was completed on the service. */
            async function isThereAlready(): Promise<boolean> {
                const there = run.isAgain ? await look() : undefined;
                return there?.size === size && Buffer.compare(bytes, await provider.read(to.name, path, 0, size, there.etag, signal)) === 0;
            }
            if (writer.begin) {
                // An interruption would leave an unfinished file.
                run.keep(facts);
            }
            try {
                await tellPart(run, size, (onProgress) =>
                    writer.write(path, job, bytes, properties, ifThere === "replace" ? undefined : null, signal, onProgress),
                );
            } catch (error) {
                if (!isConflict(error)) {
                    throw error;
                }
                // Most names are free, so this is only checked after a conflict.
                const isTaken = ifThere !== "replace" && (await look()) !== undefined;
                const isOurs = isTaken && (await isThereAlready());
                await writer.discard(path, job);
                run.keep(undefined);
                if (!isTaken) {
                    throw error;
                }
                if (!isOurs) {
                    return ifThere === "skip" ? "skipped" : "there";
                }
                run.progress(size, "before");
            }
            return "done";
        }

        async function sendParts(before: SendFacts | undefined): Promise<ItemOutcome> {
            let { job, known } = before ?? { job: randomUUID() };
            if (known === undefined) {
                const there = await look();
                if (there && ifThere !== "replace") {
                    return leave(before && (await writerOf(to, properties.blobType, false)), before);
                }
                known = there?.etag ?? null;
            }
            const replaces = known !== null || before?.replaces === true;
            const facts: SendFacts = { job, stamp, known, replaces };
            const writer = await writerOf(to, properties.blobType, replaces);
            if (before?.isEnding && (await writer.isFinished(path, job, size, known, signal))) {
                return "done";
            }
            run.keep(facts, true);

            const partSize = writer.partSizeOf(size);
            const lengthOf = (part: number): number => Math.min(partSize, size - part * partSize);
            const arrived = before ? await writer.arrived(path, job, size, signal) : new Set<number>();
            if (arrived.size === 0) {
                await writer.begin?.(path, job, size, signal);
            }
            arrived.forEach((part) => run.progress(lengthOf(part), "before"));
            const waiting = Array.from({ length: Math.ceil(size / partSize) }, (_, part) => part).filter((part) => !arrived.has(part));
            // A part that waits for the service doesn't occupy a slot.
            const send = (part: number): Promise<void> =>
                run.repeat(() =>
                    slots.within(async (room) => {
                        signal.throwIfAborted();
                        const bytes = await file.read(part * partSize, lengthOf(part), signal, room(lengthOf(part)));
                        await tellPart(run, lengthOf(part), (onProgress) => writer.writePart(path, job, part, bytes, signal, onProgress));
                    }),
                );
            await each(waiting, send, writer.isInOrder ? 1 : partsOfFile);
            await file.check();
            run.keep({ ...facts, isEnding: true }, true);
            try {
                await writer.finish(path, job, size, properties, known, signal);
            } catch (error) {
                if (signal.aborted || !isConflict(error)) {
                    throw error;
                }
                // Another file has this name now. Our parts are still valid, and only the existing file has to be read again.
                run.keep({ job, stamp, replaces }, true);
                if (ifThere === "replace" || !(await look())) {
                    throw error;
                }
                return leave(writer, facts);
            }
            return "done";
        }

        const before = run.facts?.stamp === stamp ? run.facts : undefined;
        if (run.facts && !before) {
            // The local file has changed since, so the parts that have arrived are useless.
            await (await writerOf(to, properties.blobType, false)).discard(path, run.facts.job);
            run.keep(undefined);
        }
        if (size > smallFile) {
            return sendParts(before);
        }
        return size <= tinyFile ? sendWhole(before) : slots.within((room) => sendWhole(before, room));
    };
}
