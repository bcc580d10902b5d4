/*
 * Checks how compare options are filled in and matched against a cached snapshot, how read timings
 * are worded, and what form the reserved words take. The first two tests share one set of default
 * options and override single flags of it.
 */
import { expect, test } from "vitest";
import { normalizeCompareOptions, snapshotCoversOptions } from "./compareOptions.ts";
import { formatCompareTimings } from "./compareTimings.ts";
import { RESERVED_IDENTIFIERS } from "./reservedIdentifiers.ts";

const everything = normalizeCompareOptions();

test("everything except the system schemas is included by default", () => {
    expect(Object.entries(everything).filter(([, on]) => !on)).toEqual([["includeSystemSchemas", false]]);
    // Only real booleans count: 1 isn't `true`, so system schemas stay off, and 0 isn't `false`,
    // so views stay on.
    expect(normalizeCompareOptions({ includeSystemSchemas: 1, includeViews: 0, detailed: false })).toEqual({
        ...everything,
        detailed: false,
    });
});

test("a snapshot only serves requests for things that it contains", () => {
    expect(snapshotCoversOptions(everything)).toBe(true);
    expect(snapshotCoversOptions(everything, { includeViews: false })).toBe(true);
    expect(snapshotCoversOptions({ ...everything, includeViews: false }, {})).toBe(false);
    // `detailed` and `includeSystemSchemas` must match exactly, so even a request for less detail
    // isn't served.
    expect(snapshotCoversOptions(everything, { detailed: false })).toBe(false);
    expect(snapshotCoversOptions(everything, { includeSystemSchemas: true })).toBe(false);
    // A snapshot contains nothing that it doesn't list.
    expect(snapshotCoversOptions({}, {})).toBe(false);
});

test("timings", () => {
    expect(formatCompareTimings({})).toBe("");
    // A time of 0 is still listed, unlike an undefined one, but 0 chunks add no note.
    expect(formatCompareTimings({ userTypesMs: 1234, tablesMs: 0, tableDetailDegradedChunks: 0 })).toBe("tables 0 ms, types 1.2 s");
    // 999.6 rounds to 1000, which is no longer below the limit for milliseconds, so it appears as
    // 1.0 s.
    expect(formatCompareTimings({ tablesMs: 999.6, viewsMs: 12.3, routinesMs: 1, sequencesMs: 2, tableDetailDegradedChunks: 3 })).toBe(
        "tables 1.0 s (3 chunk(s) read per table), views 12 ms, routines 1 ms, sequences 2 ms",
    );
});

test("reserved words are in upper case, and contain common ones", () => {
    expect([...RESERVED_IDENTIFIERS].filter((word) => !/^[A-Z][A-Z0-9_]*$/.test(word))).toEqual([]);
    expect(["SELECT", "USER", "NAME"].map((word) => RESERVED_IDENTIFIERS.has(word))).toEqual([true, true, false]);
});
