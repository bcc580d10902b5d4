/*
 * Words the state of a map for its user. `mapSentences` gives a sentence for each group of rows
 * that is missing or misplaced, and `mapStatus` sums up in one line what is shown and in which
 * reference system.
 */
import { counted } from "../pieces/shownTimes.ts";
import type { MapStanding, SomeRows } from "./mapContent.ts";

/**
 * Several rows are only counted. A single one goes by its label or its number from one, so row
 * 1233 becomes "Row 1,234".
 */
const named = ({ count, row, label }: SomeRows): string =>
    count > 1 ? counted(count) : (label ?? `Row ${(row + 1).toLocaleString("en")}`);

/** Explains which rows are missing from the map or in the wrong place, and why. */
export function mapSentences({ isPlane, unresolved, outside, unreadable }: MapStanding): string[] {
    const sentences: string[] = [];
    const left = [...unresolved];
    if (isPlane) {
        // Takes the group that is drawn on the plane out of the list, or the loop below would
        // report it as not shown. With `isPlane`, `unresolved` must have at least one entry.
        const { srid } = left.shift()!;
        sentences.push(
            srid === undefined
                ? "These shapes have no reference system, so they are drawn on a plane."
                : `Reference system ${srid} is unknown, so these shapes are drawn on a plane.`,
        );
    }
    for (const { srid, ...rows } of left) {
        const why = srid === undefined ? "it has no reference system" : `reference system ${srid} is unknown`;
        sentences.push(`${named(rows)} ${rows.count > 1 ? "aren't" : "isn't"} shown: ${why}.`);
    }
    if (outside) {
        sentences.push(`${named(outside)} ${outside.count > 1 ? "aren't" : "isn't"} shown: ${outside.system} has no such coordinates.`);
    }
    if (unreadable) {
        sentences.push(`${named(unreadable)} can't be read: ${unreadable.why}.`);
    }
    return sentences;
}

const origins = { value: "from the values", column: "from the column", choice: "chosen by you" };

/** Describes the reference system and where it comes from, and how many rows are on the map if some are missing. */
export function mapStatus({ isPlane, systems, shown, rows }: MapStanding, isComplete: boolean): string {
    const [system] = systems;
    const reads = system && `${system.name}, EPSG ${system.srid}, ${origins[system.from]}`;
    const place = isPlane ? "plane coordinates" : systems.length > 1 ? `${reads}, and ${systems.length - 1} more` : reads;
    const all = `${isComplete ? "" : "the first "}${counted(rows)}`;
    const share = shown < rows ? `${shown.toLocaleString("en")} of ${all} on the map` : isComplete ? undefined : `${all} on the map`;
    const words = [share, place].filter(Boolean).join(", ");
    // The line can begin with "the first" or "plane coordinates", depending on which parts exist.
    return words.charAt(0).toUpperCase() + words.slice(1);
}
