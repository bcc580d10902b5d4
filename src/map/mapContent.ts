import { decodeShape } from "../../backend/exportTransforms/index.ts";
import type { Cell } from "../../backend/sessions/engineSession.ts";
import { unpackValues, type PackedValues } from "../../backend/sessions/packedValues.ts";
import type { EngineId } from "../../language/engines.ts";
import { computePlanarTransform, resolveSrid, resolveSridMap, type Bounds, type Project, type ResolvedSrid } from "../sridLadder.ts";
import { projectionOf } from "./projections.ts";
import type { ReferenceSystems } from "./referenceSystems.ts";
import { noBounds, projected, shapesOf, widen, type Shape } from "./shapes.ts";

/** The column whose shapes are drawn. */
export interface ShapeSource {
    engine: EngineId;
    type: string;
    kind: string;
    /** The SRID that the database declares for the column. */
    srid?: number;
    /** The SRID chosen by the user, for shapes without one. */
    choice?: number;
}

/** Oracle's shapes and PostgreSQL's built-in geometric types arrive as text. */
export const areTexts = ({ engine, kind }: ShapeSource): boolean => engine === "oracle" || kind !== "spatial";

/** Rows with something in common. The first row is shown as an example. */
export interface SomeRows {
    count: number;
    row: number;
    label?: string;
}

/** `from` is the source of the SRID for most of its rows. */
export interface UsedSystem extends ResolvedSrid {
    name: string;
    rows: number;
}

/** What has happened to the rows that have arrived. */
export interface MapStanding {
    rows: number;
    /** Rows that are on the map. */
    shown: number;
    /** Whether the shapes are drawn on a plane instead of the earth. */
    isPlane: boolean;
    /** The reference systems in use, the most frequent first. */
    systems: UsedSystem[];
    /** Rows without a known reference system, by SRID. On a plane, the first group is shown. */
    unresolved: (SomeRows & { srid?: number })[];
    /** Rows whose coordinates are invalid in their reference system. */
    outside?: SomeRows & { system: string };
    unreadable?: SomeRows & { why: string };
}

/** Shapes with the same SRID. */
interface Group {
    srid: number | undefined;
    system: ResolvedSrid | undefined;
    rows: SomeRows;
    /** The shapes in their original coordinates, as long as the user may still choose a reference system. */
    own: Shape[];
    /** The shapes in the coordinates of the world map. */
    placed: Shape[];
    /** Rows whose coordinates are outside the world map. */
    outside: Set<number>;
}

/** Longer names don't fit on a map or into a sentence. */
const longestLabel = 30;

function shortened(label: string): string {
    const line = label.trim().replaceAll(/\s+/g, " ");
    return line.length > longestLabel ? `${line.slice(0, longestLabel)}…` : line;
}

/** All shapes of a map, grouped by reference system, and their positions in the picture. */
export class MapContent {
    public readonly labels: (string | undefined)[] = [];
    /** Increases when the shapes change. */
    public version = 0;
    private readonly source: ShapeSource;
    private readonly systems: ReferenceSystems;
    private readonly groups = new Map<number | undefined, Group>();
    private readonly projects = new Map<number, Project>();
    private drawn: { version: number; shapes: Shape[]; bounds: Bounds } = { version: 0, shapes: [], bounds: noBounds() };
    private rowCount = 0;
    private unreadable: MapStanding["unreadable"];
    /** The group of shapes that is drawn on the plane. */
    private plane: { group: Group; project: Project; taken: number; shapes: Shape[] } | undefined;

    public constructor(source: ShapeSource, systems: ReferenceSystems) {
        this.source = { ...source };
        this.systems = systems;
    }

    /** Adds the next rows. */
    public add(packed: PackedValues, labels: readonly (string | null)[]): void {
        const values = unpackValues(packed, areTexts(this.source));
        for (const [at, value] of values.entries()) {
            const row = this.rowCount + at;
            this.labels[row] = labels[at] ? shortened(labels[at]) : undefined;
            if (value !== null) {
                this.addShape(row, value);
            }
        }
        this.rowCount += values.length;
        this.version += 1;
    }

    /** The shapes in map units, in drawing order. */
    public get shapes(): readonly Shape[] {
        return this.arrangement.shapes;
    }

    /** The bounds of all shapes. */
    public get bounds(): Bounds {
        return this.arrangement.bounds;
    }

    public get isPlane(): boolean {
        return this.groups.size > 0 && [...this.groups.values()].every(({ system }) => !system);
    }

    /** Sets the reference system for shapes that don't specify one, and whose column doesn't either. */
    public readAs(choice: number | undefined): void {
        this.source.choice = choice;
        const resolved = resolveSridMap(this.groups.keys(), { column: this.source.srid, choice }, this.isKnown);
        for (const group of this.groups.values()) {
            const system = resolved.get(group.srid);
            if (system?.srid !== group.system?.srid) {
                Object.assign(group, { system, placed: [], outside: new Set() });
                group.own.forEach((shape) => this.place(group, shape));
            }
        }
        this.version += 1;
    }

    public get standing(): MapStanding {
        const groups = [...this.groups.values()];
        const systems = new Map<number, UsedSystem>();
        for (const { system, rows } of groups.toSorted((one, other) => other.rows.count - one.rows.count)) {
            if (system) {
                const { name, from, rows: before } = systems.get(system.srid) ?? { ...system, name: this.nameOf(system.srid), rows: 0 };
                systems.set(system.srid, { srid: system.srid, name, from, rows: before + rows.count });
            }
        }
        const outside = groups.find((group) => group.outside.size > 0);
        let shown = 0;
        let last = -1;
        for (const { row } of this.shapes) {
            // The shapes of a row are consecutive.
            shown += row === last ? 0 : 1;
            last = row;
        }
        return {
            rows: this.rowCount,
            shown,
            isPlane: this.isPlane,
            systems: [...systems.values()].toSorted((one, other) => other.rows - one.rows),
            unresolved: groups
                .filter(({ system }) => !system)
                .toSorted((one, other) => other.rows.count - one.rows.count)
                .map(({ srid, rows }) => ({ ...rows, ...(srid !== undefined && { srid }) })),
            ...(outside && {
                outside: { ...this.firstOf([...outside.outside]), system: this.nameOf(outside.system!.srid) },
            }),
            ...(this.unreadable && { unreadable: this.unreadable }),
        };
    }

    private readonly isKnown = (srid: number): boolean => this.systems.has(srid);

    private nameOf(srid: number): string {
        return this.systems.get(srid)!.name;
    }

    /** Computed on demand, since rows arrive faster than pictures are drawn. */
    private get arrangement(): { shapes: Shape[]; bounds: Bounds } {
        if (this.drawn.version !== this.version) {
            const shapes = this.arranged();
            const bounds = noBounds();
            shapes.forEach((shape) => widen(bounds, shape));
            this.drawn = { version: this.version, shapes, bounds };
        }
        return this.drawn;
    }

    private firstOf([row = 0, ...others]: readonly number[]): SomeRows {
        const label = this.labels[row];
        return { count: others.length + 1, row, ...(label !== undefined && { label }) };
    }

    private addShape(row: number, value: NonNullable<Cell>): void {
        const { engine, type } = this.source;
        try {
            const { geojson, srid } = decodeShape(engine, type, value);
            const shapes = shapesOf(row, geojson);
            if (shapes.length > 0) {
                const group = this.groupOf(srid, row);
                group.rows.count += 1;
                if (!group.system || group.system.from === "choice") {
                    group.own.push(...shapes);
                }
                shapes.forEach((shape) => this.place(group, shape));
            }
        } catch (error) {
            this.unreadable ??= { ...this.firstOf([row]), count: 0, why: (error as Error).message };
            this.unreadable.count += 1;
        }
    }

    private groupOf(srid: number | undefined, row: number): Group {
        let group = this.groups.get(srid);
        if (!group) {
            const { srid: column, choice } = this.source;
            const system = resolveSrid({ value: srid, column, choice }, this.isKnown);
            group = { srid, system, rows: { ...this.firstOf([row]), count: 0 }, own: [], placed: [], outside: new Set() };
            this.groups.set(srid, group);
        }
        return group;
    }

    private place(group: Group, shape: Shape): void {
        if (!group.system) {
            return;
        }
        const { srid } = group.system;
        const project = this.projects.get(srid) ?? projectionOf(this.systems.get(srid)!.definition);
        this.projects.set(srid, project);
        const placed = projected(shape, project);
        if (placed) {
            group.placed.push(placed);
        } else {
            group.outside.add(shape.row);
        }
    }

    /** Returns the shapes with a position on earth. If there are none, returns the largest group on a plane. */
    private arranged(): Shape[] {
        const groups = [...this.groups.values()];
        if (!this.isPlane) {
            const placed = groups.flatMap((group) => (group.placed.length > 0 ? [group.placed] : []));
            return placed.length === 1 ? placed[0]! : placed.flat().toSorted((one, other) => one.row - other.row);
        }
        const [largest] = groups.toSorted((one, other) => other.rows.count - one.rows.count);
        const { own } = largest!;
        if (this.plane?.group !== largest) {
            const bounds = noBounds();
            own.forEach((shape) => widen(bounds, shape));
            // The plane is fixed by the first rows, so that later ones don't move the existing shapes.
            this.plane = { group: largest!, project: computePlanarTransform(bounds), taken: 0, shapes: [] };
        }
        const plane = this.plane!;
        for (const shape of own.slice(plane.taken)) {
            const placed = projected(shape, plane.project);
            if (placed) {
                plane.shapes.push(placed);
            }
        }
        plane.taken = own.length;
        return plane.shapes;
    }
}
