import { newArcAllowance } from "./arcs.ts";
import { GeometryError, makePosition, type Dimensions, type Position } from "./geometry.ts";

/** Reads a view from beginning to end, and never past its end. Offsets in messages refer to the view, not to the column's value. */
export class GeometryByteReader {
    littleEndian = true;
    readonly arcAllowance = newArcAllowance();
    private offset = 0;
    private readonly view: DataView;

    constructor(bytes: Uint8Array) {
        this.view = new DataView(bytes.buffer, bytes.byteOffset, bytes.byteLength);
    }

    hasRemaining(): boolean {
        return this.offset < this.view.byteLength;
    }

    /** Any value other than 1 means big-endian. */
    readByteOrder(): void {
        this.littleEndian = this.readUInt8() === 1;
    }

    readUInt8(): number {
        return this.view.getUint8(this.advance(1));
    }

    readUInt32(): number {
        return this.view.getUint32(this.advance(4), this.littleEndian);
    }

    readInt32(): number {
        return this.readUInt32() | 0;
    }

    readFloat(): number {
        return this.view.getFloat32(this.advance(4), this.littleEndian);
    }

    readDouble(): number {
        return this.view.getFloat64(this.advance(8), this.littleEndian);
    }

    /** Reads a count and then the items. The list only grows with items that really exist, whatever the count says. */
    readList<T>(readItem: () => T): T[] {
        return this.readItems(this.readUInt32(), readItem);
    }

    readItems<T>(count: number, readItem: () => T): T[] {
        const items: T[] = [];
        for (let i = 0; i < count; i++) {
            items.push(readItem());
        }
        return items;
    }

    readPositions(dimensions: Dimensions): Position[] {
        return this.readList(() => this.readPosition(dimensions));
    }

    /** None of the formats has an empty point. They store it as NaN for x and y. */
    readPoint(dimensions: Dimensions): Position {
        const position = this.readPosition(dimensions);
        return Number.isNaN(position[0]) && Number.isNaN(position[1]) ? [] : position;
    }

    readPosition({ hasZ, hasM }: Dimensions): Position {
        return makePosition(
            this.readDouble(),
            this.readDouble(),
            hasZ || hasM ? this.readDouble() : undefined,
            hasZ && hasM ? this.readDouble() : undefined,
        );
    }

    private advance(width: number): number {
        const { offset } = this;
        const remaining = this.view.byteLength - offset;
        if (width > remaining) {
            throw new GeometryError(
                "Unexpected end of buffer while reading geometry (truncated input): "
                    + `need ${width} byte(s) at offset ${offset}, but only ${remaining} remain`,
            );
        }
        this.offset = offset + width;
        return offset;
    }
}

export function createGeometryByteReader(bytes: Uint8Array): GeometryByteReader {
    return new GeometryByteReader(bytes);
}
