/** The possible sources of a reference system's number (SRID), from the nearest to the farthest. */
export interface SridSources {
    /** The number in the shape itself. */
    value?: number;
    /** The number that the database declares for the column. */
    column?: number;
    /** The number that the user has chosen. */
    choice?: number;
}

export interface ResolvedSrid {
    srid: number;
    from: keyof SridSources;
}

const steps = ["value", "column", "choice"] as const;

/**
 * Returns the system of a shape, from the first source that has a number. If that number isn't known, only the user's choice can replace
 * it. The column's declaration doesn't apply to a value that has another number.
 */
export function resolveSrid(sources: SridSources, isKnown: (srid: number) => boolean): ResolvedSrid | undefined {
    // 0 and negative numbers mean none.
    const [first] = steps.flatMap((from): ResolvedSrid[] => {
        const srid = sources[from] ?? 0;
        return srid > 0 ? [{ srid, from }] : [];
    });
    if (first === undefined || isKnown(first.srid)) {
        return first;
    }
    return first.from === "choice" ? undefined : resolveSrid({ choice: sources.choice }, isKnown);
}

/** Resolves the systems of many shapes at once, by the numbers in the shapes. */
export const resolveSridMap = (
    named: Iterable<number | undefined>,
    sources: Omit<SridSources, "value">,
    isKnown: (srid: number) => boolean,
): Map<number | undefined, ResolvedSrid | undefined> =>
    new Map(Array.from(named, (value) => [value, resolveSrid({ ...sources, value }, isKnown)]));

export interface Bounds {
    left: number;
    top: number;
    right: number;
    bottom: number;
}

export type Project = (x: number, y: number) => [x: number, y: number];

/** The width of the world map in its own units. One unit is a degree of longitude. */
export const MAP_SIZE = 360;

/**
 * Places coordinates without a reference system on the map: north is up, and the given part of the plane is scaled to the size of the world
 * map, whatever its unit.
 */
export function computePlanarTransform({ left, top, right, bottom }: Bounds): Project {
    const size = Math.max(right - left, bottom - top);
    const scale = size > 0 ? MAP_SIZE / size : 1;
    const [middleX, middleY] = [(left + right) / 2, (top + bottom) / 2];
    return (x, y) => [(x - middleX) * scale, (middleY - y) * scale];
}
