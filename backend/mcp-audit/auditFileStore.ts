import { closeSync, existsSync, fstatSync, mkdirSync, openSync, readFileSync, readSync, renameSync, rmSync, writeSync } from "node:fs";
import { join } from "node:path";
import type { EngineId } from "../../language/engines.ts";
import { wordsIn } from "../../language/reader/index.ts";
import type { Activity } from "./activity.ts";

export const AI_ACTIVITY_FILE = "ai-activity.jsonl";

/** Bytes of a file, how many files are kept, and characters of a statement. */
export const DEFAULT_LIMITS = { fileBytes: 5 * 1024 * 1024, files: 5, textLength: 4000 };

export interface AuditFileStore {
    /** It is on the disk when this returns. */
    add(activity: Activity): void;
    /** From the oldest to the newest. */
    read(): Activity[];
    close(): void;
}

const secretObject =
    /^\s*(?:create|alter|set)\s+(?:or\s+replace\s+)?(?:user|login|role|credential|password|server|database\s+scoped\s+credential)\b/i;

/** A statement without its values: any of them may be a secret or somebody's data. */
export function withoutValues(text: string, engine: EngineId): string {
    if (secretObject.test(text)) {
        // "alter user anna identified by S3cr3t" has one without quotes.
        return `${text.trim().split(/\s+/).slice(0, 3).join(" ")} …`;
    }
    let shown = "";
    let from = 0;
    for (const { kind, start, end } of wordsIn(text, engine)) {
        if (kind === "string") {
            shown += `${text.slice(from, start)}'…'`;
            from = end;
        }
    }
    return shown + text.slice(from);
}

/** A file that is only ever written at its end. A full one is put aside, and the oldest goes. */
export function createAuditFileStore(folder: string, limits = DEFAULT_LIMITS): AuditFileStore {
    const pathOf = (age: number): string => join(folder, age === 0 ? AI_ACTIVITY_FILE : `${AI_ACTIVITY_FILE}.${age}`);
    const lineEnd = 10;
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
        rmSync(pathOf(limits.files - 1), { force: true });
        for (let age = limits.files - 2; age >= 0; age--) {
            if (existsSync(pathOf(age))) {
                renameSync(pathOf(age), pathOf(age + 1));
            }
        }
        open();
    }

    const shorten = (text: string): string =>
        text.length > limits.textLength ? `${text.slice(0, limits.textLength)}… (${text.length} characters)` : text;

    open();
    return {
        add(activity) {
            const line = Buffer.from(`${JSON.stringify({ ...activity, text: activity.text && shorten(activity.text) })}\n`);
            if (size > 0 && size + line.length > limits.fileBytes) {
                putAside();
            }
            size += writeSync(file, line);
        },
        read() {
            const files = Array.from({ length: limits.files }, (_, at) => pathOf(limits.files - 1 - at)).filter((path) => existsSync(path));
            return files.flatMap((path) =>
                readFileSync(path, "utf8")
                    .split("\n")
                    .flatMap((line) => {
                        try {
                            return line === "" ? [] : [JSON.parse(line) as Activity];
                        } catch {
                            return [];
                        }
                    }),
            );
        },
        close: () => closeSync(file),
    };
}
