import { open, type FileHandle } from "node:fs/promises";
import { basename } from "node:path";
import { storageError, StorageRefusal } from "../../azure-storage/storageErrors.ts";

/** A virtual disk in a local file, read in the form that Azure accepts: the full content, including empty parts, followed by a footer. */
export interface LocalVhd {
    /** In bytes, including the footer. */
    size: number;
    /** Returns the bytes from `from` up to, but not including, `until`. */
    read(from: number, until: number): Promise<Uint8Array>;
    close(): Promise<void>;
}

const mega = 1024 ** 2;
const footerSize = 512;
const sector = 512;
/** The limits of Azure, without the footer. */
const smallest = 20 * mega;
const largest = 32 * mega ** 2;
/** The limit of the format for dynamic files. */
const largestDynamic = 2040 * 1024 * mega;
const largestBlock = 256 * mega;
const smallestBlock = mega / 2;
const notAllocated = 0xff_ff_ff_ff;
const kinds = { fixed: 2, dynamic: 3, differencing: 4 };
/** Offsets in the footer. */
const at = { next: 16, size: 48, kind: 60, sum: 64 };

/** The complement of the sum of all bytes except the checksum itself. */
function checksumOf(header: Buffer, place: number): number {
    let sum = 0;
    header.forEach((byte, index) => {
        sum += index >= place && index < place + 4 ? 0 : byte;
    });
    return ~sum >>> 0;
}

/** Returns the requested number of bytes, or fewer at the end of the file. */
async function bytesOf(file: FileHandle, from: number, length: number): Promise<Buffer> {
    const bytes = Buffer.alloc(length);
    let filled = 0;
    while (filled < length) {
        const { bytesRead } = await file.read(bytes, filled, length - filled, from + filled);
        if (bytesRead === 0) {
            break;
        }
        filled += bytesRead;
    }
    return bytes.subarray(0, filled);
}

/** Reads the blocks of a dynamic file. Blocks that aren't in the file are empty. */
async function dynamicReader(file: FileHandle, footer: Buffer, size: number, refuse: (text: string) => StorageRefusal) {
    const header = await bytesOf(file, Number(footer.readBigUInt64BE(at.next)), 1024);
    const isHeader =
        header.length === 1024 && header.toString("latin1", 0, 8) === "cxsparse" && header.readUInt32BE(36) === checksumOf(header, 36);
    const blockSize = isHeader ? header.readUInt32BE(32) : 0;
    const blocks = Math.ceil(size / blockSize);
    const isSound = blockSize >= smallestBlock && blockSize <= largestBlock && blockSize % smallestBlock === 0 && size <= largestDynamic;
    if (!isSound || header.readUInt32BE(28) < blocks) {
        throw refuse("is damaged: its header doesn't say where its blocks are. Create the file again.");
    }
    const table = await bytesOf(file, Number(header.readBigUInt64BE(16)), 4 * blocks);
    if (table.length < 4 * blocks) {
        throw refuse("is damaged: its table of blocks is cut off. Create the file again.");
    }
    /** The size of the bitmap before each block, which has a bit for each sector. */
    const marks = Math.ceil(blockSize / sector / 8 / sector) * sector;
    return async (from: number, until: number): Promise<Buffer> => {
        const bytes = Buffer.alloc(until - from);
        for (let place = from; place < until;) {
            const block = Math.floor(place / blockSize);
            const end = Math.min(until, (block + 1) * blockSize);
            const place0 = table.readUInt32BE(4 * block);
            if (place0 !== notAllocated) {
                const found = await bytesOf(file, place0 * sector + marks + (place % blockSize), end - place);
                if (found.length < end - place) {
                    throw refuse("is damaged: one of its blocks is cut off. Create the file again.");
                }
                found.copy(bytes, place - from);
            }
            place = end;
        }
        return bytes;
    };
}

/** Says why a file isn't a VHD, and what it is if that helps. */
async function otherKind(file: FileHandle): Promise<string> {
    const head = (await bytesOf(file, 0, 8)).toString("latin1");
    return head === "vhdxfile"
        ? "is a VHDX file, which Azure doesn't accept. Convert it to a VHD first."
        : "isn't a VHD: the footer at its end is missing. Choose another file, or copy it again if only a part was copied.";
}

/** Opens a VHD that Azure accepts as a disk. Otherwise refuses with the reason. */
export async function openLocalVhd(path: string): Promise<LocalVhd> {
    const refuse = (text: string): StorageRefusal => new StorageRefusal(storageError("unsupported", `${basename(path)} ${text}`));
    const file = await open(path, "r");
    try {
        const { size: fileSize } = await file.stat();
        const footer = await bytesOf(file, Math.max(0, fileSize - footerSize), footerSize);
        if (footer.length < footerSize || footer.toString("latin1", 0, 8) !== "conectix") {
            throw refuse(await otherKind(file));
        }
        if (footer.readUInt32BE(at.sum) !== checksumOf(footer, at.sum)) {
            throw refuse("is damaged: the checksum in its footer is wrong. Create the file again.");
        }
        const size = Number(footer.readBigUInt64BE(at.size));
        const kind = footer.readUInt32BE(at.kind);
        if (kind === kinds.differencing) {
            throw refuse("contains only the differences from another VHD. Merge the two first.");
        }
        if (kind !== kinds.fixed && kind !== kinds.dynamic) {
            throw refuse(`is a VHD of the unknown kind ${kind}. Convert it to a fixed one.`);
        }
        if (size < smallest || size > largest) {
            throw refuse(`has ${(size / mega).toLocaleString("en")} MB. Azure accepts disks from 20 MB to 32 TB.`);
        }
        if (size % mega !== 0) {
            const next = Math.ceil(size / mega).toLocaleString("en");
            throw refuse(
                `has ${size.toLocaleString("en")} bytes, and Azure only accepts whole megabytes. Enlarge the disk to ${next} MB first.`,
            );
        }
        if (kind === kinds.fixed && fileSize !== size + footerSize) {
            throw refuse(
                `has ${fileSize.toLocaleString("en")} bytes where its footer says ${(size + footerSize).toLocaleString("en")}. Copy the file again.`,
            );
        }
        const readData =
            kind === kinds.dynamic
                ? await dynamicReader(file, footer, size, refuse)
                : async (from: number, until: number) => bytesOf(file, from, until - from);
        if (kind === kinds.dynamic) {
            footer.writeUInt32BE(kinds.fixed, at.kind);
            footer.fill(0xff, at.next, at.next + 8);
            footer.writeUInt32BE(checksumOf(footer, at.sum), at.sum);
        }
        return {
            size: size + footerSize,
            async read(from, until) {
                const data = from < size ? await readData(from, Math.min(until, size)) : Buffer.alloc(0);
                return until > size ? Buffer.concat([data, footer.subarray(Math.max(0, from - size), until - size)]) : data;
            },
            close: () => file.close(),
        };
    } catch (error) {
        await file.close();
        throw error;
    }
}
