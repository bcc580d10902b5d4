/** Converts the values of spatial columns to GeoJSON, and also to WKT if GeoJSON doesn't have such a shape. */
export { decodeClrGeometryBytes, decodeClrGeometryObject, type ClrColumnType, type ClrGeometryRecord } from "./clrGeometry.ts";
export type { CurvedGeometry } from "./curves.ts";
export { decodedGeometry, GeometryError, type DecodedGeometry, type Geometry, type Position } from "./geometry.ts";
export { decodeGeoPackageGeometry, type GeoPackageGeometry } from "./geoPackage.ts";
export { decodeSdoGeometry, type SdoGeometryValue } from "./sdoGeometry.ts";
export { summarizeShape, summarizeShapeStart, type ShapeSummary } from "./shapeSummary.ts";
export { decodeShape, isShapeColumn, isSqliteGeometry, shapeWkt } from "./spatialValue.ts";
export { decodeSpatiaLiteGeometry } from "./spatiaLite.ts";
export { decodeWkbGeometry } from "./wkb.ts";
export { curvedGeometryToWkt, geometryToWkt } from "./wkt.ts";
