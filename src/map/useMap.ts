import { useSyncExternalStore } from "react";
import type { GridModel } from "../grid/gridModel.ts";
import { mapOf, type ShapeMap } from "./shapeMap.ts";

/** Returns the map of these rows, and renders the component again when the map changes. */
export function useMap(grid: GridModel): ShapeMap {
    const map = mapOf(grid);
    useSyncExternalStore(map.subscribe, () => map.version);
    return map;
}
