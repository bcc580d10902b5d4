/*
 * Turns a report, given as a string or as raw bytes, into text without a byte-order mark plus its
 * encoding and size, or into a refusal. Both ways in compare the size with `maxBytes` before any
 * costly work and end in the same check for emptiness. Bytes are additionally sniffed for their
 * encoding and then decoded strictly.
 */
import { DEFAULT_DEADLOCK_LIMITS, type DeadlockLimits } from "./limits.ts";
import { refused, type Outcome, type OutcomeError } from "./outcome.ts";

export type ReportEncoding = "utf-8" | "utf-8-bom" | "utf-16le" | "utf-16be";

export interface ReportInput {
    /** Without the byte-order mark. */
    text: string;
    encoding: ReportEncoding;
    /** The size of the input, including the byte-order mark. */
    byteLength: number;
}

type AcceptedInput = Outcome<{ input: ReportInput }>;

const byteOrderMark = "\uFEFF";

/**
 * Counts UTF-8 bytes, not characters: "é" has length 1 but counts as 2.
 */
export const textByteLength = (text: string): number => new TextEncoder().encode(text).byteLength;

const grouped = (count: number): string => count.toLocaleString("en-US");

export function reportTooLargeError(size: number, limit: number): OutcomeError {
    return {
        kind: "too_large",
        message: `The report's size of ${grouped(size)} exceeds the limit of ${grouped(limit)} bytes; split it before importing.`,
    };
}

/** `offset` is the position of the first byte after the byte-order mark. */
export function sniffReportEncoding(bytes: Uint8Array): { encoding: ReportEncoding; offset: number } {
    // Missing bytes become undefined and match none of the cases, so inputs of zero or one byte
    // fall through to UTF-8.
    const [first, second, third] = bytes;
    if (first === 0xef && second === 0xbb && third === 0xbf) {
        return { encoding: "utf-8-bom", offset: 3 };
    }
    if (first === 0xff && second === 0xfe) {
        return { encoding: "utf-16le", offset: 2 };
    }
    if (first === 0xfe && second === 0xff) {
        return { encoding: "utf-16be", offset: 2 };
    }
    // Without a mark, the encoding is recognised by the "<" at the start of every XML document.
    if (first === 0x3c && second === 0) {
        return { encoding: "utf-16le", offset: 0 };
    }
    // In big-endian UTF-16 the zero byte of "<" comes first: 00 3C.
    if (first === 0 && second === 0x3c) {
        return { encoding: "utf-16be", offset: 0 };
    }
    return { encoding: "utf-8", offset: 0 };
}

function accept(input: ReportInput): AcceptedInput {
    // Whitespace alone counts as empty, but accepted text is passed on untrimmed.
    if (input.text.trim() === "") {
        return refused({ kind: "empty", message: "The report is empty." });
    }
    return { ok: true, input };
}

export function checkReportText(text: string, limits: DeadlockLimits = DEFAULT_DEADLOCK_LIMITS): AcceptedInput {
    // A text never has fewer bytes than UTF-16 units, so a huge one can be refused without encoding it.
    if (text.length > limits.maxBytes) {
        return refused(reportTooLargeError(text.length, limits.maxBytes));
    }
    // Measured before the mark is removed, so its three bytes count. A size equal to the limit
    // passes.
    const byteLength = textByteLength(text);
    if (byteLength > limits.maxBytes) {
        return refused(reportTooLargeError(byteLength, limits.maxBytes));
    }
    const marked = text.startsWith(byteOrderMark);
    return accept({ text: marked ? text.slice(1) : text, encoding: marked ? "utf-8-bom" : "utf-8", byteLength });
}

export function decodeReportBytes(bytes: Uint8Array, limits: DeadlockLimits = DEFAULT_DEADLOCK_LIMITS): AcceptedInput {
    if (bytes.byteLength > limits.maxBytes) {
        return refused(reportTooLargeError(bytes.byteLength, limits.maxBytes));
    }
    const { encoding, offset } = sniffReportEncoding(bytes);
    // `TextDecoder` knows no label "utf-8-bom".
    const label = encoding === "utf-8-bom" ? "utf-8" : encoding;
    let text: string;
    try {
        // `fatal` makes malformed bytes throw instead of becoming replacement characters. The
        // offset has already skipped the mark, and `ignoreBOM` keeps a second one as text, just as
        // `checkReportText` removes only one.
        text = new TextDecoder(label, { fatal: true, ignoreBOM: true }).decode(bytes.subarray(offset));
    } catch {
        return refused({
            kind: "not_text",
            message: `The file is not valid ${label.toUpperCase()} text. Save the deadlock report as XML in UTF-8 or UTF-16; an Extended Events file (.xel) must be exported as XML first.`,
        });
    }
    return accept({ text, encoding, byteLength: bytes.byteLength });
}
