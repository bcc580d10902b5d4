import { closeSync, existsSync, fstatSync, mkdirSync, openSync, read, readSync, renameSync, rmSync, writeSync } from "node:fs";
import { join } from "node:path";
import { promisify } from "node:util";

/** Lines in a file that is only ever appended to. A full file is set aside, and the oldest one is deleted. */
export interface LineFiles {
    /** The line is on the disk when this returns. */
    add(line: string): void;
    /** Returns all lines, with the newest first. Reads only as far as the caller asks. */
    newestFirst(): AsyncGenerator<string, void, void>;
    close(): void;
}

const lineEnd = 10;
/** The number of bytes read at once, which takes a few milliseconds. */
const blockSize = 64 * 1024;
const readBlock = promisify(read);

async function* linesFromEnd(file: number): AsyncGenerator<string, void, void> {
    let end = fstatSync(file).size;
    /** The end of a line that begins in an earlier block. */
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

/** `fileBytes` is the size of one file, and `files` the number of files that are kept. */
export function openLineFiles(folder: string, name: string, limits: { fileBytes: number; files: number }): LineFiles {
    const pathOf = (age: number): string => join(folder, age === 0 ? name : `${name}.${age}`);
    let file: number;
    let size: number;

    function open(): void {
        mkdirSync(folder, { recursive: true, mode: 0o700 });
        file = openSync(pathOf(0), "a+", 0o600);
        ({ size } = fstatSync(file));
        const last = Buffer.alloc(1);
        if (size > 0 && readSync(file, last, 0, 1, size - 1) === 1 && last[0] !== lineEnd) {
            // A crash has cut off the last line. The next one must start on a new line.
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
            // On Windows, a virus scanner may keep a file open. The full file then grows until the next line, when this is tried again.
        }
        open();
    }

    open();
    return {
        add(line) {
            const bytes = Buffer.from(`${line}\n`);
            if (size > 0 && size + bytes.length > limits.fileBytes) {
                putAside();
            }
            size += writeSync(file, bytes);
        },
        async *newestFirst() {
            // All files are opened together, so that they stay the same ones even if a file is set aside in the meantime.
            const files = Array.from({ length: limits.files }, (_, age) => pathOf(age))
                .filter((path) => existsSync(path))
                .map((path) => openSync(path, "r"));
            try {
                for (const one of files) {
                    yield* linesFromEnd(one);
                }
            } finally {
                files.forEach((one) => closeSync(one));
            }
        },
        close: () => closeSync(file),
    };
}
