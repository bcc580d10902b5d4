/** How long each part of a schema read took, in milliseconds. */
export interface CompareTimings {
    tablesMs?: number;
    viewsMs?: number;
    routinesMs?: number;
    sequencesMs?: number;
    userTypesMs?: number;
    /** Groups of tables whose details had to be read table by table. */
    tableDetailDegradedChunks?: number;
}

function formatDuration(ms: number): string {
    const whole = Math.round(ms);
    return whole < 1000 ? `${whole} ms` : `${(ms / 1000).toFixed(1)} s`;
}

export function formatCompareTimings(timings: CompareTimings): string {
    const chunks = timings.tableDetailDegradedChunks;
    const parts = [
        ["tables", timings.tablesMs, chunks ? ` (${chunks} chunk(s) read per table)` : ""],
        ["views", timings.viewsMs, ""],
        ["routines", timings.routinesMs, ""],
        ["sequences", timings.sequencesMs, ""],
        ["types", timings.userTypesMs, ""],
    ] as const;
    return parts.flatMap(([name, ms, note]) => (ms === undefined ? [] : [`${name} ${formatDuration(ms)}${note}`])).join(", ");
}
