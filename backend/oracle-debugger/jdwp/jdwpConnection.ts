import type { Duplex } from "node:stream";
import { setTimeout as wait } from "node:timers/promises";
import { program, type Command } from "./commands.ts";
import { readEvents, type EventSet } from "./events.ts";
import { PacketReader, PacketWriter, type IdSizes } from "./packetForms.ts";

const greeting = "JDWP-Handshake";
/** The size of a packet's header in bytes: length, number, flags, and the command or an error. */
const headLength = 11;
const isReply = 0x80;
/** The largest packet in bytes. The classes of a large program need a few million. */
const longestPacket = 64 * 1024 * 1024;
/** The time limit for an answer in milliseconds. Even a stopped program answers. */
const usualPatience = 30_000;
/** The time limit for the last answer in milliseconds. A database may not answer once its call has ended. */
const farewellPatience = 1000;

const refusals: Partial<Record<number, string>> = {
    10: "its thread has ended",
    13: "it isn't stopped",
    20: "the object is gone",
    24: "nothing can stop there",
    30: "it has continued since",
    34: "the value is of another type",
    35: "the variable doesn't exist",
    99: "it doesn't support that",
    101: "it was compiled without this information",
    112: "it has ended",
};

/** An error returned by the debugged program. */
export class JdwpError extends Error {
    override readonly name = "JdwpError";
    readonly code: number;
    constructor(code: number) {
        super(`The debugged program refused this: ${refusals[code] ?? "it gives no reason"} (error ${code}).`);
        this.code = code;
    }
}

interface Waiting {
    resolve: (answer: PacketReader) => void;
    reject: (error: Error) => void;
    patience: NodeJS.Timeout;
}

/** Uses the Java Debug Wire Protocol to talk to a program. It doesn't matter which side opened the connection. */
export class JdwpConnection {
    /** Settles when the program can no longer be reached, with the reason as a sentence. */
    readonly ended: Promise<string>;
    readonly #stream: Duplex;
    readonly #patience: number;
    readonly #waiting = new Map<number, Waiting>();
    #sizes: IdSizes = { field: 8, method: 8, object: 8, type: 8, frame: 8 };
    #chunks: Buffer[] = [];
    #length = 0;
    #isGreeted = false;
    #next = 1;
    #why: string | undefined;
    #tellEnd!: (why: string) => void;
    #greet!: () => void;
    readonly #greeted: Promise<void>;
    /** Events that arrived before the sizes of IDs were known, or before there was a listener. */
    #early: Buffer[] | undefined = [];
    #onEvents: (events: EventSet) => void = () => {};

    private constructor(stream: Duplex, patience: number) {
        this.#stream = stream;
        this.#patience = patience;
        this.ended = new Promise((resolve) => {
            this.#tellEnd = resolve;
        });
        this.#greeted = new Promise((resolve) => {
            this.#greet = resolve;
        });
        stream.on("data", (data: Buffer) => this.#take(data));
        stream.on("error", ({ message }) => this.#end(`The connection to the debugged program broke: ${message}.`));
        stream.on("close", () => this.#end("The debugged program ended the connection."));
    }

    /** Performs the handshake with the program at the other end. */
    static async open(stream: Duplex, patience = usualPatience): Promise<JdwpConnection> {
        const connection = new JdwpConnection(stream, patience);
        const tooLate = setTimeout(() => connection.#end(`The caller didn't identify itself within ${patience / 1000} s.`), patience);
        stream.write(greeting);
        const why = await Promise.race([connection.#greeted, connection.ended]);
        clearTimeout(tooLate);
        if (why !== undefined) {
            throw new Error(why);
        }
        connection.#sizes = await connection.ask(program.idSizes, {});
        if (Object.values(connection.#sizes).some((size) => size < 1 || size > 8)) {
            connection.#end("The debugged program uses ids of an unknown size.");
        }
        return connection;
    }

    /** Sets the listener for events. It also receives those that have already arrived. */
    listen(onEvents: (events: EventSet) => void): void {
        const early = this.#early ?? [];
        this.#early = undefined;
        this.#onEvents = onEvents;
        early.forEach((data) => this.#tell(data));
    }

    ask<Sent, Got>({ set, number, sends, gets }: Command<Sent, Got>, given: Sent): Promise<Got> {
        if (this.#why !== undefined) {
            return Promise.reject(new Error(this.#why));
        }
        const writer = new PacketWriter(this.#sizes);
        const head = writer.add(headLength);
        sends.write(writer, given);
        const packet = Buffer.concat(writer.parts);
        const own = this.#next++;
        head.writeUInt32BE(packet.length);
        head.writeUInt32BE(own, 4);
        head.writeUInt8(set, 9);
        head.writeUInt8(number, 10);
        head.copy(packet);
        return new Promise<PacketReader>((resolve, reject) => {
            const patience = setTimeout(
                () => this.#end(`The debugged program didn't answer within ${this.#patience / 1000} s.`),
                this.#patience,
            );
            this.#waiting.set(own, { resolve, reject, patience });
            this.#stream.write(packet);
        }).then((answer) => gets.read(answer));
    }

    /** Lets the program continue without a debugger. */
    async close(): Promise<void> {
        await Promise.race([this.ask(program.dispose, {}).catch(() => {}), wait(farewellPatience, undefined, { ref: false })]);
        this.#end("The debugger has left the program.");
    }

    #end(why: string): void {
        if (this.#why !== undefined) {
            return;
        }
        this.#why = why;
        this.#stream.destroy();
        for (const { reject, patience } of this.#waiting.values()) {
            clearTimeout(patience);
            reject(new Error(why));
        }
        this.#waiting.clear();
        this.#tellEnd(why);
    }

    /** Returns the next `length` bytes once they have arrived. */
    #read(length: number): Buffer | undefined {
        if (this.#length < length) {
            return undefined;
        }
        const [all = Buffer.alloc(0)] = this.#chunks.length > 1 ? [Buffer.concat(this.#chunks)] : this.#chunks;
        this.#length -= length;
        this.#chunks = this.#length > 0 ? [all.subarray(length)] : [];
        return all.subarray(0, length);
    }

    #take(data: Buffer): void {
        this.#chunks.push(data);
        this.#length += data.length;
        if (!this.#isGreeted) {
            const greeted = this.#read(greeting.length);
            if (!greeted) {
                return;
            }
            if (greeted.toString("latin1") !== greeting) {
                this.#end("The caller isn't a program that can be debugged.");
                return;
            }
            this.#isGreeted = true;
            this.#greet();
        }
        while (this.#why === undefined && this.#length >= headLength) {
            if (this.#chunks[0]!.length < headLength) {
                this.#chunks = [Buffer.concat(this.#chunks)];
            }
            const length = this.#chunks[0]!.readUInt32BE();
            if (length < headLength || length > longestPacket) {
                this.#end(`The debugged program sent a packet of ${length} bytes; it can have ${headLength} to ${longestPacket}.`);
                return;
            }
            const packet = this.#read(length);
            if (!packet) {
                return;
            }
            this.#takePacket(packet);
        }
    }

    #takePacket(packet: Buffer): void {
        const content = packet.subarray(headLength);
        if ((packet[8]! & isReply) === 0) {
            // A packet that isn't a reply contains events.
            if (this.#early) {
                this.#early.push(content);
            } else {
                this.#tell(content);
            }
            return;
        }
        const own = packet.readUInt32BE(4);
        const waiting = this.#waiting.get(own);
        this.#waiting.delete(own);
        clearTimeout(waiting?.patience);
        const error = packet.readUInt16BE(9);
        if (error === 0) {
            waiting?.resolve(new PacketReader(content, this.#sizes));
        } else {
            waiting?.reject(new JdwpError(error));
        }
    }

    #tell(content: Buffer): void {
        let events: EventSet;
        try {
            events = readEvents(new PacketReader(content, this.#sizes));
        } catch (error) {
            this.#end((error as Error).message);
            return;
        }
        this.#onEvents(events);
    }
}
