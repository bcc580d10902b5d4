export interface ReferenceSystem {
    name: string;
    /** As proj4 takes it. */
    definition: string;
}

export type ReferenceSystems = ReadonlyMap<number, ReferenceSystem>;

/** What `tools/makeMapData.mjs` has written: a line for each system. */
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

/** All systems that the map knows, by their EPSG numbers. They are read when somebody first asks. */
export function referenceSystems(): Promise<ReferenceSystems> {
    systems ??= fetch(new URL("./referenceSystems.txt", import.meta.url))
        .then((answer) => answer.text())
        .then(readReferenceSystems);
    systems.catch(() => (systems = undefined));
    return systems;
}
