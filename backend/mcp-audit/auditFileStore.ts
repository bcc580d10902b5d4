import type { Activity, RecordedCall } from "./activity.ts";
import { openLineFiles, type LineFiles } from "./lineFiles.ts";
import { withoutValues } from "./withoutValues.ts";

export const AI_ACTIVITY_FILE = "ai-activity.jsonl";
/** Changes that the user has allowed have their own file, so that other calls can't push them out. */
export const AI_CHANGES_FILE = "ai-changes.jsonl";

/**
 * The size of a file in bytes, the number of files of each kind, and the length of a text in characters: without its values, and in full.
 */
export const DEFAULT_LIMITS = { fileBytes: 5 * 1024 * 1024, files: 5, textLength: 4000, wholeTextLength: 100_000 };

export interface AuditFileStore {
    /** The line is on the disk when this returns. */
    add(activity: Activity): void;
    /** Reads only as far as the caller asks. */
    newestFirst(): AsyncGenerator<RecordedCall, void, void>;
    /** Calls the listener after each new line until the returned function is called. */
    onChange(listener: () => void): () => void;
    /** Sets whether new statements are recorded with their values. */
    keepValues(isKept: boolean): void;
    /** Settles when no change is running and every change has its last line. */
    allEnded(): Promise<void>;
    /** After this, nothing more is written. */
    close(): void;
}

function parse(line: string): Activity | undefined {
    try {
        return line === "" ? undefined : (JSON.parse(line) as Activity);
    } catch {
        // The line was cut off by a crash.
        return undefined;
    }
}

async function* activitiesOf(files: LineFiles): AsyncGenerator<Activity, void, void> {
    for await (const line of files.newestFirst()) {
        const activity = parse(line);
        if (activity) {
            yield activity;
        }
    }
}

/** Merges several lists into one, with the newest first. Each list is already in that order. */
async function* merged(all: AsyncGenerator<Activity, void, void>[]): AsyncGenerator<Activity, void, void> {
    try {
        const next = await Promise.all(all.map((one) => one.next()));
        for (;;) {
            const newest = next.reduce((best, { value }, at) => (value && value.at > (next[best]?.value?.at ?? -1) ? at : best), -1);
            const value = next[newest]?.value;
            if (!value) {
                return;
            }
            yield value;
            next[newest] = await all[newest]!.next();
        }
    } finally {
        await Promise.all(all.map((one) => one.return()));
    }
}

export function createAuditFileStore(folder: string, limits = DEFAULT_LIMITS): AuditFileStore {
    const calls = openLineFiles(folder, AI_ACTIVITY_FILE, limits);
    const changes = openLineFiles(folder, AI_CHANGES_FILE, limits);
    const listeners = new Set<() => void>();
    /** The ids of the changes that are running now. */
    const running = new Set<string>();
    let keepsValues = false;
    let isClosed = false;

    function keptText({ text, engine }: Activity): string | undefined {
        if (text === undefined) {
            return undefined;
        }
        const longest = keepsValues ? limits.wholeTextLength : limits.textLength;
        const kept = text.slice(0, longest);
        const shown = engine ? withoutValues(kept, engine, keepsValues ? "passwords" : "values") : kept;
        return text.length > longest ? `${shown}… (${text.length} characters)` : shown;
    }

    return {
        add(activity) {
            if (isClosed) {
                return;
            }
            const files = activity.allowed === "by the user" ? changes : calls;
            files.add(JSON.stringify({ ...activity, text: keptText(activity) }));
            if (activity.outcome === "begun") {
                running.add(activity.id);
            } else {
                running.delete(activity.id);
            }
            listeners.forEach((listener) => listener());
        },
        async *newestFirst() {
            const ended = new Set<string>();
            for await (const activity of merged([activitiesOf(changes), activitiesOf(calls)])) {
                if (activity.outcome !== "begun") {
                    if (activity.allowed === "by the user") {
                        ended.add(activity.id);
                    }
                    yield activity;
                } else if (!ended.delete(activity.id)) {
                    yield running.has(activity.id) ? { ...activity, isRunning: true } : activity;
                }
            }
        },
        onChange(listener) {
            listeners.add(listener);
            return () => listeners.delete(listener);
        },
        keepValues(isKept) {
            keepsValues = isKept;
        },
        allEnded: () =>
            new Promise((resolve) => {
                const look = (): void => {
                    if (running.size === 0) {
                        listeners.delete(look);
                        resolve();
                    }
                };
                listeners.add(look);
                look();
            }),
        close() {
            if (!isClosed) {
                isClosed = true;
                calls.close();
                changes.close();
            }
        },
    };
}
