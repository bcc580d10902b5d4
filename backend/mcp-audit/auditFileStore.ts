import { closeSync, existsSync, fstatSync, mkdirSync, openSync, read, readSync, renameSync, rmSync, writeSync } from "node:fs";
import { join } from "node:path";
import { promisify } from "node:util";
import type { Activity, RecordedCall } from "./activity.ts";
import { withoutValues } from "./withoutValues.ts";

export const AI_ACTIVITY_FILE = "ai-activity.jsonl";

/** Bytes of a file, how many files are kept, and characters of a text: without its values, and whole. */
export const DEFAULT_LIMITS = { fileBytes: 5 * 1024 * 1024, files: 5, textLength: 4000, wholeTextLength: 100_000 };

export interface AuditFileStore {
    /** It is on the disk when this returns. */
    add(activity: Activity): void;
    /** Reads no further than is asked for. */
    newestFirst(): AsyncGenerator<RecordedCall, void, void>;
    /** Calls back after each new line, until the returned function is called. */
    onChange(listener: () => void): () => void;
    /** Whether statements keep their values from now on. */
    keepValues(isKept: boolean): void;
    close(): void;
}

const lineEnd = 10;
/** Read at once (bytes): a few milliseconds of work. */
const blockSize = 64 * 1024;
const readBlock = promisify(read);

async function* linesFromEnd(file: number): AsyncGenerator<string, void, void> {
    let end = fstatSync(file).size;
    /** The end of a line whose beginning lies before it. */
    let rest: Buffer = Buffer.alloc(0);
    while (end > 0) {
        const start = Math.max(0, end - blockSize);
        const { bytesRead, buffer } = await readBlock(file, Buffer.alloc(end - start), 0, end - start, start);
        const block = Buffer.concat([buffer.subarray(0, bytesRead), rest]);
        const firstEnd = start === 0 ? -1 : block.indexOf(lineEnd);
        if (start > 0 && firstEnd < 0) {
            rest = block;
        } else {
            rest = block.subarray(0, Math.max(0, firstEnd));
            yield* block
                .subarray(firstEnd + 1)
                .toString("utf8")
                .split("\n")
                .toReversed();
        }
        end = start;
    }
}

function parse(line: string): Activity | undefined {
    try {
        return line === "" ? undefined : (JSON.parse(line) as Activity);
    } catch {
        // Torn by a crash.
        return undefined;
    }
}

/** A file that is only ever written at its end. A full one is put aside, and the oldest goes. */
export function createAuditFileStore(folder: string, limits = DEFAULT_LIMITS): AuditFileStore {
    const pathOf = (age: number): string => join(folder, age === 0 ? AI_ACTIVITY_FILE : `${AI_ACTIVITY_FILE}.${age}`);
    const listeners = new Set<() => void>();
    /** The changes that run right now. */
    const running = new Set<string>();
    let keepsValues = false;
    let file: number;
    let size: number;

    function open(): void {
        mkdirSync(folder, { recursive: true, mode: 0o700 });
        file = openSync(pathOf(0), "a+", 0o600);
        ({ size } = fstatSync(file));
        const last = Buffer.alloc(1);
        if (size > 0 && readSync(file, last, 0, 1, size - 1) === 1 && last[0] !== lineEnd) {
            // A crash has torn the last line, which stays alone.
            size += writeSync(file, "\n");
        }
    }

    function putAside(): void {
        closeSync(file);
        try {
            rmSync(pathOf(limits.files - 1), { force: true });
            for (let age = limits.files - 2; age >= 0; age--) {
                if (existsSync(pathOf(age))) {
                    renameSync(pathOf(age), pathOf(age + 1));
                }
            }
        } catch {
            // A virus scanner may hold one on Windows. The full file grows until the next line, which tries again.
        }
        open();
    }

    function keptText({ text, engine }: Activity): string | undefined {
        if (text === undefined) {
            return undefined;
        }
        const longest = keepsValues ? limits.wholeTextLength : limits.textLength;
        const kept = text.slice(0, longest);
        const shown = engine ? withoutValues(kept, engine, keepsValues ? "passwords" : "values") : kept;
        return text.length > longest ? `${shown}… (${text.length} characters)` : shown;
    }

    open();
    return {
        add(activity) {
            const line = Buffer.from(`${JSON.stringify({ ...activity, text: keptText(activity) })}\n`);
            if (size > 0 && size + line.length > limits.fileBytes) {
                putAside();
            }
            size += writeSync(file, line);
            if (activity.outcome === "begun") {
                running.add(activity.id);
            } else {
                running.delete(activity.id);
            }
            listeners.forEach((listener) => listener());
        },
        async *newestFirst() {
            // All at once: files that are put aside meanwhile stay the ones that they are.
            const files = Array.from({ length: limits.files }, (_, age) => pathOf(age))
                .filter((path) => existsSync(path))
                .map((path) => openSync(path, "r"));
            const ended = new Set<string>();
            try {
                for (const one of files) {
                    for await (const line of linesFromEnd(one)) {
                        const activity = parse(line);
                        if (activity?.outcome === "begun") {
                            if (!ended.delete(activity.id)) {
                                yield running.has(activity.id) ? { ...activity, isRunning: true } : activity;
                            }
                        } else if (activity) {
                            if (activity.allowed === "by the user") {
                                ended.add(activity.id);
                            }
                            yield activity;
                        }
                    }
                }
            } finally {
                files.forEach((one) => closeSync(one));
            }
        },
        onChange(listener) {
            listeners.add(listener);
            return () => listeners.delete(listener);
        },
        keepValues(isKept) {
            keepsValues = isKept;
        },
        close: () => closeSync(file),
    };
}
