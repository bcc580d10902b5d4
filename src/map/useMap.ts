import { useSyncExternalStore } from "react";
import type { GridModel } from "../grid/gridModel.ts";
import { mapOf, type ShapeMap } from "./shapeMap.ts";

/** The map of these rows; whoever asks is drawn anew when something about it changes. */
export function useMap(grid: GridModel): ShapeMap {
    const map = mapOf(grid);
    useSyncExternalStore(map.subscribe, () => map.version);
    return map;
}
