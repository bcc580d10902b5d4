import type { EngineId } from "../../language/engines.ts";
import { decodeShape, shapeWkt, type Geometry } from "../exportTransforms/index.ts";
import type { ResultColumn } from "../sessions/engineSession.ts";

export interface SpatialText {
    /** The well-known text, with exact arcs. */
    wkt: string;
    /** GeoJSON has no arcs, so they are converted to short straight lines. */
    geojson: Geometry;
}

/** A spatial value in readable formats. Undefined if it can't be read. */
export function spatialText(engine: EngineId, { type }: ResultColumn, bytes: Uint8Array): SpatialText | undefined {
    try {
        const shape = decodeShape(engine, type, bytes);
        return { geojson: shape.geojson, wkt: shapeWkt(shape) };
    } catch {
        return undefined;
    }
}
