// Creates the virtual disks that tests upload.
import { randomBytes } from "node:crypto";

const sector = 512;
const blockSize = 2 * 1024 ** 2;

function withSum(header: Buffer, place: number): Buffer {
    let sum = 0;
    for (const byte of header) {
        sum += byte;
    }
    header.writeUInt32BE(~sum >>> 0, place);
    return header;
}

/** `kind` is 2 for a fixed disk, 3 for a dynamic one and 4 for a differencing one. */
export function vhdFooter(size: number, kind = 2): Buffer {
    const footer = Buffer.alloc(sector);
    footer.write("conectix");
    footer.writeUInt32BE(2, 8);
    footer.writeUInt32BE(0x1_00_00, 12);
    footer.fill(0xff, 16, 24);
    if (kind !== 2) {
        footer.writeBigUInt64BE(BigInt(sector), 16);
    }
    footer.writeBigUInt64BE(BigInt(size), 40);
    footer.writeBigUInt64BE(BigInt(size), 48);
    footer.writeUInt32BE(kind, 60);
    return withSum(footer, 64);
}

/** The content of a disk with data in a few places, including the last sector. */
export function diskContent(size: number): Buffer {
    const content = Buffer.alloc(size);
    for (const place of [0, 5 * 1024 ** 2 + sector, size - sector]) {
        randomBytes(sector).copy(content, place);
    }
    return content;
}

export const fixedVhd = (content: Buffer): Buffer => Buffer.concat([content, vhdFooter(content.length)]);

/** A dynamic disk, which stores only the blocks that aren't empty. */
export function dynamicVhd(content: Buffer): Buffer {
    const blocks = Math.ceil(content.length / blockSize);
    const table = Buffer.alloc(Math.ceil((4 * blocks) / sector) * sector, 0xff);
    const header = Buffer.alloc(1024);
    header.write("cxsparse");
    header.fill(0xff, 8, 16);
    header.writeBigUInt64BE(BigInt(sector + header.length), 16);
    header.writeUInt32BE(0x1_00_00, 24);
    header.writeUInt32BE(blocks, 28);
    header.writeUInt32BE(blockSize, 32);
    withSum(header, 36);
    const footer = vhdFooter(content.length, 3);
    const parts = [footer, header, table];
    let place = (sector + header.length + table.length) / sector;
    for (let block = 0; block < blocks; block++) {
        const data = content.subarray(block * blockSize, (block + 1) * blockSize);
        if (data.some((byte) => byte !== 0)) {
            table.writeUInt32BE(place, 4 * block);
            const whole = Buffer.alloc(sector + blockSize);
            whole.fill(0xff, 0, sector);
            data.copy(whole, sector);
            parts.push(whole);
            place += whole.length / sector;
        }
    }
    return Buffer.concat([...parts, footer]);
}
