import { lazy, Suspense, useRef, type ReactNode } from "react";
import { Grid } from "../grid/Grid.tsx";
import type { GridModel } from "../grid/gridModel.ts";
import { useGrid } from "../grid/useGrid.ts";
import { IconButton } from "../pieces/buttons.tsx";
import { Split } from "../pieces/Split.tsx";
import { useRoom } from "../pieces/useRoom.ts";
import { toggleMap } from "./shapeMap.ts";
import { useMap } from "./useMap.ts";
import { mapStatus } from "./words.ts";

const MapPane = lazy(() => import("./MapPane.tsx"));

/** If there is less room than this (pixels), the map opens below the rows. */
const wide = 840;

/** Shows rows and, on request, a map of their shapes. */
export function GridWithMap({ model, label }: { model: GridModel; label: string }): ReactNode {
    const room = useRef<HTMLDivElement>(null);
    const isBeside = useRoom(room).width >= wide;
    const { isOpen, column } = useMap(model);
    return (
        <div className="grid-and-value" ref={room}>
            <Split
                name={isBeside ? "map-beside" : "map-below"}
                direction={isBeside ? "row" : "column"}
                sized={isBeside ? "first" : "last"}
                size={isBeside ? 460 : 280}
                leastRest={isBeside ? 280 : 100}
                label="Size of the map"
            >
                <Grid model={model} label={label} />
                {isOpen && (
                    <Suspense>
                        <MapPane key={column} grid={model} />
                    </Suspense>
                )}
            </Split>
        </div>
    );
}

/** Renders nothing if the rows have no shapes. */
export function MapButton({ model }: { model: GridModel }): ReactNode {
    const map = useMap(model);
    return (
        map.columns.length > 0 && (
            <IconButton icon="map" label="Show the shapes on a map" pressed={map.isOpen} onClick={() => toggleMap(model)} />
        )
    );
}

/** Describes what the map shows, while it is open. */
export function MapStatus({ model }: { model: GridModel }): ReactNode {
    const { isOpen, standing } = useMap(model);
    useGrid(model);
    return isOpen && standing && standing.rows > 0 ? <span className="map-status">{mapStatus(standing, model.isComplete)}</span> : null;
}
