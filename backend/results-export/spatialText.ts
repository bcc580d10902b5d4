import type { EngineId } from "../../language/engines.ts";
import {
    decodeClrGeometryBytes,
    decodeGeoPackageGeometry,
    decodeSpatiaLiteGeometry,
    decodeWkbGeometry,
    geometryToWkt,
    type DecodedGeometry,
    type Geometry,
} from "../exportTransforms/index.ts";
import type { ResultColumn } from "../sessions/engineSession.ts";

/** How many bytes the envelope of a GeoPackage's value has, by bits 1 to 3 of its flags. */
const envelopeLengths = [0, 32, 48, 48, 64];

function decodeSqliteGeometry(bytes: Uint8Array): Pick<DecodedGeometry, "geojson" | "curvedWkt"> & { hasZ: boolean; hasM: boolean } {
    const isGeoPackage = bytes[0] === 0x47 && bytes[1] === 0x50;
    if (!isGeoPackage) {
        return decodeSpatiaLiteGeometry(bytes);
    }
    const { geometry } = decodeGeoPackageGeometry(bytes, envelopeLengths[((bytes[3] ?? 0) >> 1) & 7] ?? 0);
    return { ...geometry, hasZ: geometry.dimensions.includes("Z"), hasM: geometry.dimensions.includes("M") };
}

const decoders = {
    mssql: (bytes, type) => decodeClrGeometryBytes(bytes, type === "geography" ? "geography" : "geometry"),
    // The number of the reference system stands before the shape.
    mysql: (bytes) => decodeWkbGeometry(bytes.subarray(4)),
    oracle: (bytes) => decodeWkbGeometry(bytes),
    pgsql: (bytes) => decodeWkbGeometry(bytes),
    sqlite: decodeSqliteGeometry,
} as const satisfies Record<EngineId, (bytes: Uint8Array, type: string) => ReturnType<typeof decodeSqliteGeometry>>;

export interface SpatialText {
    /** The well-known text, with arcs as they are. */
    wkt: string;
    /** GeoJSON has no arcs: they come as short straight pieces. */
    geojson: Geometry;
}

/** A spatial value as people and maps read it; nothing for one that can't be read. */
export function spatialText(engine: EngineId, { type }: ResultColumn, bytes: Uint8Array): SpatialText | undefined {
    try {
        const { geojson, curvedWkt, hasZ, hasM } = decoders[engine](bytes, type);
        return { geojson, wkt: curvedWkt ?? geometryToWkt(geojson, hasZ, hasM) };
    } catch {
        return undefined;
    }
}
