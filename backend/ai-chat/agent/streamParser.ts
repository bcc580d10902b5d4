import { StringDecoder } from "node:string_decoder";
import type { AgentEvent, StreamParser } from "./types.ts";

/** In characters. A result of our tools is much shorter. */
const longestLine = 8 * 1024 * 1024;

/**
 * Reads a stream with one JSON value per line. Agents may also write other lines and new kinds of values, for which `read` returns nothing.
 */
export function createStreamParser(read: (value: unknown) => AgentEvent[]): StreamParser {
    const decoder = new StringDecoder("utf8");
    let rest = "";

    function eventsOf(line: string): AgentEvent[] {
        let value: unknown;
        try {
            value = JSON.parse(line);
        } catch {
            return [];
        }
        return read(value);
    }

    return {
        take(bytes) {
            const [first = "", ...more] = decoder.write(Buffer.from(bytes.buffer, bytes.byteOffset, bytes.byteLength)).split("\n");
            const lines = [rest + first, ...more];
            rest = lines.pop()!;
            if (rest.length > longestLine) {
                throw new Error(`The agent wrote a line of more than ${longestLine / 1024 / 1024} MB and was stopped.`);
            }
            return lines.flatMap(eventsOf);
        },
        end: () => eventsOf(rest + decoder.end()),
    };
}
