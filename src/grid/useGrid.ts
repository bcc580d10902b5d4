import { useSyncExternalStore } from "react";
import type { GridModel } from "./gridModel.ts";

/** Renders again when anything but arriving values changes. */
export function useGrid(model: GridModel): void {
    useSyncExternalStore(
        (changed) => model.subscribe((_from, _to, isOnlyValues) => isOnlyValues || changed()),
        () => model.version,
    );
}
