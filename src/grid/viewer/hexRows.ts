/*
 * Presents a byte array as a grid of three text columns: position, hexadecimal bytes and readable
 * characters. Rows are worked out from the array when the grid asks for them, so nothing is
 * formatted in advance.
 */
import type { ResultColumn } from "../../../backend/sessions/engineSession.ts";
import type { GridSource } from "../gridSource.ts";
import { hexadecimal } from "../hexadecimal.ts";

const inRow = 16;

const columns: ResultColumn[] = ["Place", "Bytes", "Text"].map((name) => ({ name, type: "", kind: "text" }));

/** Printable characters, with a dot for all others. */
const signs = (bytes: Uint8Array): string =>
    Array.from(bytes, (byte) => (byte > 31 && byte < 127 ? String.fromCodePoint(byte) : ".")).join("");

/**
 * A partly filled last row counts too: 17 bytes give 2 rows, and an empty array gives 0.
 */
export const hexRowCount = (bytes: Uint8Array): number => Math.ceil(bytes.length / inRow);

/** Bytes as grid rows, 16 per row. */
export function hexRows(bytes: Uint8Array): GridSource {
    const rowAt = (row: number): string[] => {
        // subarray stops at the end of the array, so the last part may be shorter than 16 bytes.
        const part = bytes.subarray(row * inRow, (row + 1) * inRow);
        // The place is the index of the row's first byte: row 2 starts at byte 32 and shows
        // 00000020.
        return [(row * inRow).toString(16).padStart(8, "0"), hexadecimal(part, " "), signs(part)];
    };
    return {
        columns,
        rows: async (first, count, firstColumn, endColumn) => ({
            rows: Array.from({ length: count }, (_, at) => rowAt(first + at).slice(firstColumn, endColumn)),
            cut: [],
        }),
        value: async (row, column) => rowAt(row)[column]!,
    };
}
