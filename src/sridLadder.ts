/** Where the number of a reference system (an SRID) can come from, from the nearest source to the farthest. */
export interface SridSources {
    /** What the shape itself names. */
    value?: number;
    /** What the database declares for its column. */
    column?: number;
    /** What the user reads it as. */
    choice?: number;
}

export interface ResolvedSrid {
    srid: number;
    from: keyof SridSources;
}

const steps = ["value", "column", "choice"] as const;

/**
 * The system of a shape: the first one that anybody names. Where that one isn't known, only the user can say better: a column's
 * declaration doesn't speak for a value that says something else.
 */
export function resolveSrid(sources: SridSources, isKnown: (srid: number) => boolean): ResolvedSrid | undefined {
    // 0 and below stand for none.
    const [first] = steps.flatMap((from): ResolvedSrid[] => {
        const srid = sources[from] ?? 0;
        return srid > 0 ? [{ srid, from }] : [];
    });
    if (first === undefined || isKnown(first.srid)) {
        return first;
    }
    return first.from === "choice" ? undefined : resolveSrid({ choice: sources.choice }, isKnown);
}

/** The same for many shapes, by what they name themselves. */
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

/** How wide the map of the earth is, in its own units: a degree of longitude is one. */
export const MAP_SIZE = 360;

/**
 * Puts coordinates that belong to no place on earth onto the map: north is up, and the given part of the plane, whatever its
 * unit, becomes as large as the earth otherwise is.
 */
export function computePlanarTransform({ left, top, right, bottom }: Bounds): Project {
    const size = Math.max(right - left, bottom - top);
    const scale = size > 0 ? MAP_SIZE / size : 1;
    const [middleX, middleY] = [(left + right) / 2, (top + bottom) / 2];
    return (x, y) => [(x - middleX) * scale, (middleY - y) * scale];
}
