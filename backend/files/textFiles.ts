import { createHash, randomBytes } from "node:crypto";
import type { Stats } from "node:fs";
import { access, chmod, chown, constants, open, readFile, realpath, stat } from "node:fs/promises";
import { dirname, extname, join } from "node:path";
import { discard, moveFile, moveToFreeName, replaceFile } from "../../desktop/safeFiles.ts";
import { codeOf, explained, ifThere } from "./problems.ts";
import type { FileState, SaveOutcome, TextFile, TextFormat } from "./requests.ts";
import { decodeText, encodeText, EncodingError, encodingNames, restoreLineEnds } from "./textFormat.ts";

/** In bytes. The editor easily handles about 25 MB. */
const longestText = 100 << 20;

export const stampOf = (bytes: Uint8Array): string => createHash("sha256").update(bytes).digest("base64url");

/**
 * Whether the file is write-protected or the user may not write to it. An administrator could write anyway, but the protection is
 * intentional.
 */
async function isReadOnly(path: string, mode: number): Promise<boolean> {
    if ((mode & 0o222) === 0) {
        return true;
    }
    const file = await open(path, "r+").catch((error: unknown) => codeOf(error));
    if (typeof file === "string") {
        return ["EACCES", "EPERM", "EROFS"].includes(file);
    }
    await file.close();
    return false;
}

/** Reads a file and its state together. Returns null if there is no file. */
async function readState(path: string): Promise<{ state: FileState; bytes?: Uint8Array } | null> {
    const found = await ifThere(stat(path));
    if (!found) {
        return null;
    }
    const isFile = found.isFile();
    const kind = found.isDirectory() ? "folder" : isFile ? "file" : "other";
    const bytes = isFile && found.size <= longestText ? await ifThere(readFile(path)) : undefined;
    const state: FileState = {
        kind,
        size: found.size,
        modified: found.mtimeMs,
        isReadOnly: isFile && (await isReadOnly(path, found.mode)),
        stamp: bytes ? stampOf(bytes) : "",
    };
    return { state, bytes };
}

export const look = async (path: string): Promise<FileState | null> => (await readState(path))?.state ?? null;

/** Only reads the file if its size or time has changed since `last`. */
export async function lookAgain(path: string, last: FileState | null): Promise<FileState | null> {
    const found = await ifThere(stat(path));
    return found && last && found.size === last.size && found.mtimeMs === last.modified ? last : look(path);
}

export async function readText(path: string, encoding?: TextFormat["encoding"]): Promise<TextFile> {
    const found = await readState(path);
    if (!found) {
        throw Object.assign(new Error(`${path} doesn't exist.`), { code: "ENOENT" });
    }
    const { state, bytes } = found;
    if (!bytes) {
        const size = Math.ceil(state.size / (1 << 20));
        throw new Error(
            state.kind === "file"
                ? `${path} has ${size} MB; the limit for scripts is ${longestText >> 20} MB. Split it into parts.`
                : `${path} is ${state.kind === "folder" ? "a folder" : "not a file"}.`,
        );
    }
    const decoded = decodeText(bytes, encoding);
    if (!decoded) {
        throw new EncodingError(`${path} isn't text in ${encoding ? encodingNames[encoding] : "UTF-8 or UTF-16"}.`);
    }
    return { path, text: decoded.text.replaceAll(/\r\n?/g, "\n"), format: decoded.format, state };
}

export async function putWhereNothingIs(fresh: string, path: string): Promise<boolean> {
    const isPut = await moveToFreeName(fresh, path);
    if (!isPut) {
        await discard(fresh);
    }
    return isPut;
}

/**
 * Replaces the old file with the new one. To notice changes that another program makes in the meantime, the old file is first moved aside
 * and compared, and is restored if it has changed. For a moment, there is no file.
 */
export async function putInPlaceOf(known: string, fresh: string, path: string): Promise<boolean> {
    // If the computer crashes at that moment, the user finds the file by this name.
    const aside = join(dirname(path), `before-saving-${randomBytes(4).toString("hex")}${extname(path)}`);
    if ((await ifThere(moveFile(path, aside).then(() => true))) === undefined) {
        await discard(fresh);
        return false;
    }
    const isPut = await putWhereNothingIs(fresh, path).catch(async (error: unknown) => {
        await moveFile(aside, path);
        throw error;
    });
    const wasKnown = stampOf(await readFile(aside)) === known;
    if (wasKnown) {
        await discard(aside);
    } else if (isPut) {
        await moveFile(aside, path);
    }
    return isPut && wasKnown;
}

/**
 * Writes into the existing file, which keeps its owner, permissions and hard links. If writing fails half-way, the old content is restored.
 */
async function writeInto(path: string, bytes: Uint8Array, before: Uint8Array): Promise<void> {
    const file = await open(path, "r+");
    const write = async (content: Uint8Array): Promise<void> => {
        let written = 0;
        while (written < content.length) {
            written += (await file.write(content, written, content.length - written, written)).bytesWritten;
        }
        await file.truncate(content.length);
        await file.sync();
    };
    try {
        await write(bytes).catch(async (error: unknown) => {
            await write(before);
            throw error;
        });
    } finally {
        await file.close();
    }
}

/** Whether a new file of this user can have the same owner and group. On Windows, it wouldn't even keep who may read it. */
function isOwn({ uid, gid }: Stats): boolean {
    const [user, groups] = [process.getuid?.(), process.getgroups?.() ?? []];
    return user !== undefined && uid === user && (user === 0 || gid === process.getgid!() || groups.includes(gid));
}

/** Whether the file must be changed in place: it has another owner or group, or hard links, or its folder can't be written to. */
async function mustStay(path: string, stats: Stats): Promise<boolean> {
    return (
        !isOwn(stats)
        || stats.nlink > 1
        || !(await access(dirname(path), constants.W_OK).then(
            () => true,
            () => false,
        ))
    );
}

export async function writeText(path: string, text: string, format: TextFormat, known: string | null): Promise<SaveOutcome> {
    // Links are kept, and their target is written. Windows can't say where some kinds of disks lead.
    const target = await realpath(path).catch(() => path);
    const before = await readState(target);
    if ((before?.state.stamp ?? null) !== known || (before && !before.bytes)) {
        return { found: before?.state ?? null };
    }
    let isPut = true;
    if (!before?.bytes) {
        const bytes = encodeText(text.replaceAll("\n", format.lineEnd), format);
        await explained(dirname(target), () =>
            replaceFile(target, bytes, 0o666, async (fresh) => {
                isPut = await putWhereNothingIs(fresh, target);
            }),
        );
    } else if (before.state.isReadOnly) {
        throw Object.assign(new Error(`${path} is write-protected. Save it under another name.`), { code: "EACCES" });
    } else {
        const old = decodeText(before.bytes, format.encoding)?.text ?? "";
        const bytes = encodeText(restoreLineEnds(text, old, format.lineEnd), format);
        const stats = await stat(target);
        if (await mustStay(target, stats)) {
            await writeInto(target, bytes, before.bytes);
        } else {
            await replaceFile(target, bytes, 0o600, async (fresh) => {
                if ((await stat(fresh)).gid !== stats.gid) {
                    await chown(fresh, stats.uid, stats.gid);
                }
                await chmod(fresh, stats.mode & 0o7777);
                isPut = await putInPlaceOf(before.state.stamp, fresh, target);
            });
        }
    }
    const state = await look(target);
    return isPut && state ? { state } : { found: state };
}
