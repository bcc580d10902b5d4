/*
 * Decodes a GeoPackage value: a header with flags and the reference system, an optional envelope,
 * and then WKB, which `decodeWkbGeometry` reads. The reference system in the result is the one
 * from the header.
 */
import { knownSrid, type DecodedGeometry, type Geometry } from "./geometry.ts";
import { createGeometryByteReader } from "./geometryByteReader.ts";
import { decodeWkbGeometry } from "./wkb.ts";

export interface GeoPackageGeometry extends Omit<DecodedGeometry, "hasZ" | "hasM"> {
    /**
     * The type of `geojson`, so a curve polygon is reported as "Polygon".
     */
    geomType: Geometry["type"];
    dimensions: "XY" | "XYZ" | "XYM" | "XYZM";
}

const headerLength = 8;
const littleEndianFlag = 0x01;
const emptyFlag = 0x10;

/** `envelopeLength` is in bytes. The caller knows it from bits 1 to 3 of the flags. */
export function decodeGeoPackageGeometry(bytes: Uint8Array, envelopeLength: number): { ok: true; geometry: GeoPackageGeometry } {
    const reader = createGeometryByteReader(bytes);
    const [, , , flags = 0] = reader.readItems(4, () => reader.readUInt8());
    // Must be set before the next read, because the flags also decide the byte order of the
    // reference system's number.
    reader.littleEndian = (flags & littleEndianFlag) !== 0;
    const srid = knownSrid(reader.readInt32());
    // Returns before any WKB is read, so the result is an empty collection, whatever type the
    // value has.
    if (flags & emptyFlag) {
        const geojson: Geometry = { type: "GeometryCollection", geometries: [] };
        return { ok: true, geometry: { geojson, srid, geomType: geojson.type, pointCount: 0, dimensions: "XY" } };
    }
    // With an envelope of 32 bytes, the WKB starts at byte 40.
    const { geojson, hasZ, hasM, pointCount, curvedWkt } = decodeWkbGeometry(bytes.subarray(headerLength + envelopeLength));
    const dimensions = `XY${hasZ ? "Z" : ""}${hasM ? "M" : ""}` as const;
    const geometry: GeoPackageGeometry = { geojson, srid, geomType: geojson.type, pointCount, dimensions };
    return { ok: true, geometry: curvedWkt === undefined ? geometry : { ...geometry, curved: true, curvedWkt } };
}
