export interface ReferenceSystem {
    name: string;
    /** The definition in proj4's format. */
    definition: string;
}

export type ReferenceSystems = ReadonlyMap<number, ReferenceSystem>;

/** Parses the file written by `tools/makeMapData.mjs`, which has one line per reference system. */
export const readReferenceSystems = (text: string): ReferenceSystems =>
    new Map(
        text
            .trimEnd()
            .split("\n")
            .map((line) => {
                const [srid, name = "", definition = ""] = line.split("\t");
                return [Number(srid), { name, definition }];
            }),
    );

let systems: Promise<ReferenceSystems> | undefined;

/** All reference systems that the map supports, by EPSG code. Loaded on first use. */
export function referenceSystems(): Promise<ReferenceSystems> {
    systems ??= fetch(new URL("./referenceSystems.txt", import.meta.url))
        .then((answer) => answer.text())
        .then(readReferenceSystems);
    systems.catch(() => (systems = undefined));
    return systems;
}
