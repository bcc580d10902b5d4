import { isShapeColumn } from "../../backend/exportTransforms/index.ts";
import { tellingName } from "../../backend/table-explorer/tellingName.ts";
import type { GridModel } from "../grid/gridModel.ts";
import type { View } from "./drawing.ts";
import type { MapStanding } from "./mapContent.ts";

/** The state of a grid's map. It lives as long as the rows, while the picture comes and goes with the tab. */
export class ShapeMap {
    /** The columns with shapes, by their numbers in the source. */
    public readonly columns: readonly number[];
    /** The column that labels the shapes. */
    public readonly labels: number | undefined;
    public isOpen = false;
    public column: number;
    /** The reference system that the user has chosen for shapes without one. */
    public choice: number | undefined;
    /** Undefined while all shapes are shown. */
    public view: View | undefined;
    public standing: MapStanding | undefined;
    /** Why there is no map. */
    public problem: string | undefined;
    /** The exact text of the shape in a row, or the reason why there is none. Only the row if it has no shape. */
    public wkt: { row: number; text?: string; why?: string } | undefined;
    public version = 0;
    private readonly listeners = new Set<() => void>();

    public constructor({ source }: GridModel) {
        const { engine, columns } = source;
        this.columns = source.column && engine ? [...columns.keys()].filter((at) => isShapeColumn(engine, columns[at]!)) : [];
        this.column = this.columns[0] ?? -1;
        const texts = columns.filter(({ kind }, at) => kind === "text" && !this.columns.includes(at)).map(({ name }) => name);
        const label = tellingName(texts) ?? texts[0];
        this.labels = label === undefined ? undefined : columns.findIndex(({ name }) => name === label);
    }

    public subscribe = (listener: () => void): (() => void) => {
        this.listeners.add(listener);
        return () => this.listeners.delete(listener);
    };

    /** Shows the shapes of another column. */
    public show(column: number): void {
        this.view = undefined;
        this.change({ column, standing: undefined, problem: undefined, wkt: undefined });
    }

    public change(changes: Partial<Pick<ShapeMap, "isOpen" | "column" | "choice" | "standing" | "problem" | "wkt">>): void {
        Object.assign(this, changes);
        this.version += 1;
        this.listeners.forEach((listener) => listener());
    }
}

const maps = new WeakMap<GridModel, ShapeMap>();

/** Returns the grid's map. It has no columns if the rows have no shapes. */
export function mapOf(grid: GridModel): ShapeMap {
    const map = maps.get(grid) ?? new ShapeMap(grid);
    maps.set(grid, map);
    return map;
}

/** Opens or closes the map. When it opens, it shows the active column if that has shapes. */
export function toggleMap(grid: GridModel): void {
    const map = mapOf(grid);
    const active = grid.columns.order[grid.selection.active.column]!;
    if (!map.isOpen && active !== map.column && map.columns.includes(active)) {
        map.show(active);
    }
    map.change({ isOpen: !map.isOpen });
}
