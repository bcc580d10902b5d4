/*
 * Turns a column value of any supported engine into one common decoded geometry, whatever its
 * format. Bytes go to a decoder chosen by engine; text is either Oracle's constructor call or one
 * of PostgreSQL's built-in shapes, chosen by type. Where a shape has arcs, the result holds a
 * straight GeoJSON version and the exact well-known text side by side, and the text is preferred
 * on output. Helpers that recognise SQLite's two formats are shared by decoding and by callers
 * that have only the bytes.
 */
import type { EngineId } from "../../language/engines.ts";
import { fullCircle } from "./arcs.ts";
import { decodeClrGeometryBytes } from "./clrGeometry.ts";
import { linearizeCurvedGeometry, type CurvedGeometry } from "./curves.ts";
import { decodedGeometry, GeometryError, type DecodedGeometry, type Geometry, type Position } from "./geometry.ts";
import { decodeGeoPackageGeometry } from "./geoPackage.ts";
import { decodeSdoGeometry, type SdoGeometryValue } from "./sdoGeometry.ts";
import { decodeSpatiaLiteGeometry } from "./spatiaLite.ts";
import { decodeWkbGeometry } from "./wkb.ts";
import { curvedGeometryToWkt, geometryToWkt } from "./wkt.ts";

/** The length of a GeoPackage envelope in bytes, by bits 1 to 3 of its flags. */
const envelopeLengths = [0, 32, 48, 48, 64];

/**
 * Flags of 3 give (3 >> 1) & 7 = 1 and so 32 bytes. Codes 5 to 7 aren't in the table and count as
 * no envelope.
 */
const envelopeLength = (bytes: Uint8Array): number => envelopeLengths[(bytes[3]! >> 1) & 7] ?? 0;

/**
 * The fixed head has 8 bytes: two letters, a version of 0, the flags and the id of the reference
 * system. The length is tested first, so the flags can be read afterwards.
 */
const isGeoPackage = (bytes: Uint8Array): boolean => bytes.length >= 8 && bytes[0] === 0x47 && bytes[1] === 0x50 && bytes[2] === 0;

/** The number of bytes before the shape. Undefined if the value has another format. */
export const geoPackageHeadLength = (bytes: Uint8Array): number | undefined =>
    isGeoPackage(bytes) ? 8 + envelopeLength(bytes) : undefined;

/** SQLite has no type for shapes, so they are recognised by their first and last bytes. */
export const isSqliteGeometry = (bytes: Uint8Array): boolean =>
    isGeoPackage(bytes) || (bytes.length >= 44 && bytes[0] === 0 && bytes[1]! <= 1 && bytes[38] === 0x7c && bytes.at(-1) === 0xfe);

function decodeSqliteGeometry(bytes: Uint8Array): DecodedGeometry {
    // Everything that isn't a GeoPackage is taken for SpatiaLite, whose decoder checks its own
    // marks.
    if (!isGeoPackage(bytes)) {
        return decodeSpatiaLiteGeometry(bytes);
    }
    const { geometry } = decodeGeoPackageGeometry(bytes, envelopeLength(bytes));
    // Replaces the textual dimensions by the two flags that the other decoders return, and drops
    // geomType, which isn't part of the common result.
    const { dimensions, geomType: _, ...rest } = geometry;
    return { ...rest, hasZ: dimensions.includes("Z"), hasM: dimensions.includes("M") };
}

/** The id of the reference system comes before the shape. */
function decodeMysqlGeometry(bytes: Uint8Array): DecodedGeometry {
    // The first 4 bytes aren't part of the WKB, which has a byte order of its own.
    const decoded = decodeWkbGeometry(bytes.subarray(4));
    // The offset is needed because the bytes can be a view into a larger buffer. The id is read as
    // little-endian whatever the byte order of the WKB.
    const srid = new DataView(bytes.buffer, bytes.byteOffset).getUint32(0, true);
    // An id of 0 means that no reference system is set.
    return { ...decoded, srid: srid || undefined };
}

/**
 * The satisfies clause makes the compiler demand a decoder for each engine, so adding an engine
 * without one fails to compile.
 */
const byteDecoders = {
    mssql: (bytes, type) => decodeClrGeometryBytes(bytes, type === "geography" ? "geography" : "geometry"),
    mysql: decodeMysqlGeometry,
    oracle: decodeWkbGeometry,
    pgsql: decodeWkbGeometry,
    sqlite: decodeSqliteGeometry,
} as const satisfies Record<EngineId, (bytes: Uint8Array, type: string) => DecodedGeometry>;

/** Oracle's own ids of the most common reference systems, with the usual ids. */
const oracleSrids: Partial<Record<string, number>> = { 8307: 4326, 8265: 4269 };

/**
 * The groups are gtype, reference system, point, elements and ordinates. A NULL argument leaves
 * its group undefined. The lists can't contain parentheses, and the anchors refuse text that is
 * cut off or continues after the call.
 */
const sdoText =
    /^\S*SDO_GEOMETRY\((\d+), (\d+|NULL), (?:NULL|\S*SDO_POINT_TYPE\(([^()]*)\)), (?:NULL|\S*SDO_ELEM_INFO_ARRAY\(([^()]*)\)), (?:NULL|\S*SDO_ORDINATE_ARRAY\(([^()]*)\))\)$/i;

/**
 * "10, .5, -3" gives 10, 0.5 and -3. An empty string gives a single 0, not an empty list.
 */
const numbersIn = (list: string): (number | null)[] => list.split(",").map((text) => (text.trim() === "NULL" ? null : Number(text)));

/** Oracle's objects arrive as the constructor call that creates them. */
function decodeSdoText(text: string): DecodedGeometry {
    const [, gtype, srid, point, elements, ordinates] = sdoText.exec(text) ?? [];
    // The gtype is mandatory in the pattern, so it is undefined exactly when nothing matched.
    if (gtype === undefined) {
        throw new GeometryError("This isn't an SDO_GEOMETRY in Oracle's format");
    }
    // Without a point these names hold nothing useful, but the point attribute is then null and
    // they go unused.
    const [x, y, z] = numbersIn(point ?? "");
    // A NULL x or y becomes NaN, whereas z stays null so that decodeSdoGeometry can refuse a 3-D
    // point without it.
    const value: SdoGeometryValue = {
        gtype: Number(gtype),
        point: point === undefined ? null : { x: x ?? NaN, y: y ?? NaN, z: z ?? null },
        elemInfo: elements ? (numbersIn(elements) as number[]) : null,
        ordinates: ordinates ? numbersIn(ordinates) : null,
    };
    const { geojson, curved } = decodeSdoGeometry(value);
    // The hundreds digit is the place of the measure, which also counts as one of the dimensions.
    // 3302 has M but no Z, as 3 - 1 is 2; 4302 has both.
    const hasM = Math.floor(value.gtype / 100) % 10 > 0;
    const hasZ = Math.floor(value.gtype / 1000) - (hasM ? 1 : 0) > 2;
    // Oracle's own ids are translated first and others are passed on as numbers. NULL turns into
    // NaN and, like 0, ends up as undefined.
    return decodedGeometry(
        geojson,
        oracleSrids[srid!] ?? (Number(srid) || undefined),
        { hasZ, hasM },
        curved && curvedGeometryToWkt(curved, hasZ, hasM),
    );
}

/**
 * Compares x and y only and needs at least one position. A ring that is already closed is returned
 * as it is, so no closing position is doubled.
 */
const closed = (positions: Position[]): Position[] => {
    const [first, last] = [positions[0]!, positions.at(-1)!];
    return first[0] === last[0] && first[1] === last[1] ? positions : [...positions, first];
};

/**
 * The radius arrives as a position with a single number: <(1,2),5> is read as 1 2 and 5.
 */
function curvedCircle([[x = 0, y = 0] = [], [radius = 0] = []]: Position[]): CurvedGeometry {
    // Three points a quarter turn apart fix the circle; for that example they are 6 2, 1 7 and -4
    // 2.
    const ring = fullCircle([x + radius, y], [x, y + radius], [x - radius, y]);
    if (!ring) {
        throw new GeometryError("A circle without a radius has no shape");
    }
    return { type: "CurvePolygon", rings: [{ kind: "arc", coordinates: ring }] };
}

/** PostgreSQL's built-in shapes, by type. They are on a plane and arrive as text. */
const plainShapes: Partial<Record<string, (positions: Position[], text: string) => Geometry | CurvedGeometry>> = {
    point: ([coordinates = []]) => ({ type: "Point", coordinates }),
    lseg: (coordinates) => ({ type: "LineString", coordinates }),
    // PostgreSQL writes the upper right corner first, so (3,4),(1,2) has right 3 and top 4. The
    // ring starts at the lower left and runs counterclockwise.
    box: ([[right = 0, top = 0] = [], [left = 0, bottom = 0] = []]) => ({
        type: "Polygon",
        coordinates: [
            closed([
                [left, bottom],
                [right, bottom],
                [right, top],
                [left, top],
            ]),
        ],
    }),
    // Only the opening bracket tells an open path from a closed one, which is why the text is
    // passed along with the numbers.
    path: (positions, text) => ({ type: "LineString", coordinates: text.startsWith("[") ? positions : closed(positions) }),
    polygon: (positions) => ({ type: "Polygon", coordinates: [closed(positions)] }),
    circle: curvedCircle,
};

/**
 * Ignores brackets and commas and works from the numbers alone. The type must be a key of
 * plainShapes.
 */
function decodePlainShape(type: string, text: string): DecodedGeometry {
    // The pattern accepts exponents and the words infinity and nan in any case. Infinity is
    // respelled because Number knows only that one spelling.
    const numbers = (text.match(/-?(?:\d[\d.]*(?:e[-+]?\d+)?|infinity|nan)/gi) ?? []).map((number) =>
        Number(number.replace(/infinity/i, "Infinity")),
    );
    // Rounding up keeps an odd last number as a position of its own, which the circle relies on
    // for its radius.
    const positions = Array.from({ length: Math.ceil(numbers.length / 2) }, (_, at) => numbers.slice(at * 2, at * 2 + 2));
    const shape = plainShapes[type]!(positions, text);
    const flat = { hasZ: false, hasM: false };
    // Only a circle gives a CurvePolygon. Its straight version goes into the GeoJSON, and the
    // exact arc is kept as text.
    return shape.type === "CurvePolygon"
        ? decodedGeometry(linearizeCurvedGeometry(shape), undefined, flat, curvedGeometryToWkt(shape, false, false))
        : decodedGeometry(shape as Geometry, undefined, flat);
}

/** Whether a column's values are shapes. */
export const isShapeColumn = (engine: EngineId, { type, kind }: { type: string; kind: string }): boolean =>
    kind === "spatial" || (engine === "pgsql" && plainShapes[type] !== undefined);

/** Decodes a shape from its column's format. Throws a `GeometryError` that says what is wrong. */
export function decodeShape(engine: EngineId, type: string, value: Uint8Array | string): DecodedGeometry {
    if (typeof value !== "string") {
        return byteDecoders[engine](value, type);
    }
    // Text from any engine but Oracle is treated as a built-in shape of PostgreSQL.
    return engine === "oracle" ? decodeSdoText(value) : decodePlainShape(type, value);
}

/** The well-known text, with exact arcs. */
export const shapeWkt = ({ geojson, curvedWkt, hasZ, hasM }: DecodedGeometry): string => curvedWkt ?? geometryToWkt(geojson, hasZ, hasM);
