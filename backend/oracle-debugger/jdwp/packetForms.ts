// How values are encoded in packets of the Java Debug Wire Protocol: big-endian, one after the other.

/** The size of each kind of ID in bytes, as reported by the program. */
export interface IdSizes {
    field: number;
    method: number;
    object: number;
    type: number;
    frame: number;
}

/** Reads the content of a packet without going beyond its end. */
export class PacketReader {
    readonly sizes: IdSizes;
    readonly #data: Buffer;
    #at = 0;

    constructor(data: Buffer, sizes: IdSizes) {
        this.#data = data;
        this.sizes = sizes;
    }

    get left(): number {
        return this.#data.length - this.#at;
    }

    take(length: number): Buffer {
        if (length < 0 || length > this.left) {
            throw new Error(
                `The debugged program sent an incomplete packet: ${length} bytes were announced, but only ${this.left} arrived.`,
            );
        }
        this.#at += length;
        return this.#data.subarray(this.#at - length, this.#at);
    }
}

export class PacketWriter {
    readonly sizes: IdSizes;
    readonly parts: Buffer[] = [];

    constructor(sizes: IdSizes) {
        this.sizes = sizes;
    }

    /** Appends `length` zero bytes and returns them to be filled. */
    add(length: number): Buffer {
        const part = Buffer.alloc(length);
        this.parts.push(part);
        return part;
    }
}

export interface Form<Value> {
    read(from: PacketReader): Value;
    write(to: PacketWriter, value: Value): void;
}
export type ValueOf<Of> = Of extends Form<infer Value> ? Value : never;

export type Fields = Record<string, Form<unknown>>;
export type Filled<Of extends Fields> = { [Name in keyof Of]: ValueOf<Of[Name]> };

export const byte: Form<number> = {
    read: (from) => from.take(1).readUInt8(),
    write: (to, value) => void to.add(1).writeUInt8(value),
};
export const truth: Form<boolean> = {
    read: (from) => byte.read(from) !== 0,
    write: (to, value) => byte.write(to, value ? 1 : 0),
};
export const int: Form<number> = {
    read: (from) => from.take(4).readInt32BE(),
    write: (to, value) => void to.add(4).writeInt32BE(value),
};
export const long: Form<bigint> = {
    read: (from) => from.take(8).readBigInt64BE(),
    write: (to, value) => void to.add(8).writeBigInt64BE(value),
};
export const bytes: Form<Uint8Array> = {
    read: (from) => from.take(int.read(from)),
    write(to, value) {
        int.write(to, value.length);
        to.parts.push(Buffer.from(value));
    },
};
export const text: Form<string> = {
    read: (from) => from.take(int.read(from)).toString("utf8"),
    write: (to, value) => bytes.write(to, Buffer.from(value)),
};

/** 0 is null. */
const id = (kind: keyof IdSizes): Form<bigint> => ({
    read: (from) => BigInt(`0x${from.take(from.sizes[kind]).toString("hex")}`),
    write: (to, value) => void to.add(to.sizes[kind]).write(value.toString(16).padStart(to.sizes[kind] * 2, "0"), "hex"),
});
export const fieldId = id("field");
export const methodId = id("method");
export const objectId = id("object");
export const typeId = id("type");
export const frameId = id("frame");

export const record = <Of extends Fields>(fields: Of): Form<Filled<Of>> => {
    const forms = Object.entries(fields);
    return {
        read: (from) => Object.fromEntries(forms.map(([name, form]) => [name, form.read(from)])) as Filled<Of>,
        write: (to, value) => forms.forEach(([name, form]) => form.write(to, value[name])),
    };
};
export const list = <Item>(form: Form<Item>): Form<Item[]> => ({
    read(from) {
        const items: Item[] = [];
        // If the count is too high, reading fails at the end of the packet.
        for (let left = int.read(from); left > 0; left--) {
            items.push(form.read(from));
        }
        return items;
    },
    write(to, items) {
        int.write(to, items.length);
        items.forEach((item) => form.write(to, item));
    },
});

/** A position in the code. `index` is relative to the method, whose line table has the line. */
export const location = record({ kind: byte, type: typeId, method: methodId, index: long });
export type Location = ValueOf<typeof location>;

/** `tag` is the letter of the type: "I" for a whole number, "s" for a text, "L" for an object, "[" for an array. */
export type Value = { tag: string; value: number | bigint | boolean | string | null };

const plainForms: Record<string, Form<Value["value"]>> = {
    B: { read: (from) => from.take(1).readInt8(), write: (to, value: number) => void to.add(1).writeInt8(value) },
    Z: truth,
    C: {
        read: (from) => String.fromCharCode(from.take(2).readUInt16BE()),
        write: (to, value: string) => void to.add(2).writeUInt16BE(value.charCodeAt(0)),
    },
    S: { read: (from) => from.take(2).readInt16BE(), write: (to, value: number) => void to.add(2).writeInt16BE(value) },
    I: int,
    J: long,
    F: { read: (from) => from.take(4).readFloatBE(), write: (to, value: number) => void to.add(4).writeFloatBE(value) },
    D: { read: (from) => from.take(8).readDoubleBE(), write: (to, value: number) => void to.add(8).writeDoubleBE(value) },
    V: { read: () => null, write: () => {} },
};

/** All other types are IDs of objects. */
export const isPlain = (tag: string): boolean => Object.hasOwn(plainForms, tag);
const formOf = (tag: string): Form<Value["value"]> => plainForms[tag] ?? objectId;

const letter: Form<string> = {
    read: (from) => String.fromCharCode(byte.read(from)),
    write: (to, value) => byte.write(to, value.charCodeAt(0)),
};
export const tag = letter;

export const value: Form<Value> = {
    read(from) {
        const own = letter.read(from);
        return { tag: own, value: formOf(own).read(from) };
    },
    write(to, given) {
        letter.write(to, given.tag);
        bareValue.write(to, given);
    },
};

/** A value whose type is known to both sides. The debugger only sends these and never receives them. */
export const bareValue: Form<Value> = {
    read: () => {
        throw new Error("A value without its type can't be read.");
    },
    write: (to, given) => formOf(given.tag).write(to, given.value),
};

/** Consecutive values of an array. If they are plain, the type is only sent once, at the start. */
export const arrayPart: Form<Value[]> = {
    read(from) {
        const shared = letter.read(from);
        const plain: Form<Value> = { ...value, read: () => ({ tag: shared, value: formOf(shared).read(from) }) };
        return list(isPlain(shared) ? plain : value).read(from);
    },
    write: list(bareValue).write,
};
