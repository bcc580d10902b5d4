import type { EngineId } from "../../language/engines.ts";
import { decodeShape, shapeWkt, type Geometry } from "../exportTransforms/index.ts";
import type { ResultColumn } from "../sessions/engineSession.ts";

export interface SpatialText {
    /** The well-known text, with arcs as they are. */
    wkt: string;
    /** GeoJSON has no arcs: they come as short straight pieces. */
    geojson: Geometry;
}

/** A spatial value as people and maps read it; nothing for one that can't be read. */
export function spatialText(engine: EngineId, { type }: ResultColumn, bytes: Uint8Array): SpatialText | undefined {
    try {
        const shape = decodeShape(engine, type, bytes);
        return { geojson: shape.geojson, wkt: shapeWkt(shape) };
    } catch {
        return undefined;
    }
}
