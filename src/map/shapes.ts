import type { Geometry, Position } from "../../backend/exportTransforms/index.ts";
import type { Bounds, Project } from "../sridLadder.ts";

/** A shape that is drawn in one step. A collection has several for the same row. */
export interface Shape extends Bounds {
    row: number;
    kind: "area" | "line" | "point";
    /** Rings, lines or points, each as x, y, x, y and so on. Holes in an area are ordinary rings. */
    parts: Float64Array[];
}

const kinds = {
    Point: "point",
    MultiPoint: "point",
    LineString: "line",
    MultiLineString: "line",
    Polygon: "area",
    MultiPolygon: "area",
} as const;

function partsOf(geometry: Exclude<Geometry, { type: "GeometryCollection" }>): Position[][] {
    switch (geometry.type) {
        case "Point":
            return [geometry.coordinates.length > 0 ? [geometry.coordinates] : []];
        case "MultiPoint":
        case "LineString":
            return [geometry.coordinates];
        case "MultiLineString":
        case "Polygon":
            return geometry.coordinates;
        case "MultiPolygon":
            return geometry.coordinates.flat();
    }
}

export const noBounds = (): Bounds => ({ left: Infinity, top: Infinity, right: -Infinity, bottom: -Infinity });

/** Extends the first bounds to include the second. */
export function widen(bounds: Bounds, { left, top, right, bottom }: Bounds): void {
    bounds.left = Math.min(bounds.left, left);
    bounds.top = Math.min(bounds.top, top);
    bounds.right = Math.max(bounds.right, right);
    bounds.bottom = Math.max(bounds.bottom, bottom);
}

function shapeOf(row: number, kind: Shape["kind"], parts: Float64Array[]): Shape {
    const shape: Shape = { row, kind, parts, ...noBounds() };
    for (const part of parts) {
        for (let at = 0; at < part.length; at += 2) {
            const [x, y] = [part[at]!, part[at + 1]!];
            shape.left = x < shape.left ? x : shape.left;
            shape.right = x > shape.right ? x : shape.right;
            shape.top = y < shape.top ? y : shape.top;
            shape.bottom = y > shape.bottom ? y : shape.bottom;
        }
    }
    return shape;
}

/** Returns a row's shapes in their original coordinates. There are none if the geometry has no points. */
export function shapesOf(row: number, geometry: Geometry): Shape[] {
    if (geometry.type === "GeometryCollection") {
        return geometry.geometries.flatMap((member) => shapesOf(row, member));
    }
    const parts = partsOf(geometry)
        .filter((points) => points.length > 0)
        .map((points) => {
            const flat = new Float64Array(points.length * 2);
            for (let at = 0; at < points.length; at++) {
                flat[at * 2] = points[at]![0]!;
                flat[at * 2 + 1] = points[at]![1]!;
            }
            return flat;
        });
    return parts.length === 0 ? [] : [shapeOf(row, kinds[geometry.type], parts)];
}

/** Converts a shape to other coordinates. Returns undefined if any of its points has no position there. */
export function projected({ row, kind, parts }: Shape, project: Project): Shape | undefined {
    const moved: Float64Array[] = [];
    for (const part of parts) {
        const flat = new Float64Array(part.length);
        for (let at = 0; at < part.length; at += 2) {
            const [x, y] = project(part[at]!, part[at + 1]!);
            if (!Number.isFinite(x) || !Number.isFinite(y)) {
                return undefined;
            }
            flat[at] = x;
            flat[at + 1] = y;
        }
        moved.push(flat);
    }
    return shapeOf(row, kind, moved);
}

/** The topmost shape at a position. Lines and points may be up to `slack` away. */
export function shapeAt(shapes: readonly Shape[], x: number, y: number, slack: number): Shape | undefined {
    return shapes.findLast(({ kind, parts, left, top, right, bottom }) => {
        if (x < left - slack || x > right + slack || y < top - slack || y > bottom + slack) {
            return false;
        }
        if (right - left < slack && bottom - top < slack) {
            return true;
        }
        let isInside = false;
        for (const part of parts) {
            for (let at = 0, before = kind === "area" ? part.length - 2 : 0; at < part.length; before = at, at += 2) {
                const [ax, ay, bx, by] = [part[at]!, part[at + 1]!, part[before]!, part[before + 1]!];
                if (kind === "area") {
                    if (ay > y !== by > y && x < ((bx - ax) * (y - ay)) / (by - ay) + ax) {
                        isInside = !isInside;
                    }
                    continue;
                }
                // The nearest position on the line segment. A point is a segment of length zero.
                const [dx, dy] = kind === "point" ? [0, 0] : [bx - ax, by - ay];
                const along = Math.max(0, Math.min(1, ((x - ax) * dx + (y - ay) * dy) / (dx * dx + dy * dy || 1)));
                if (Math.hypot(x - ax - along * dx, y - ay - along * dy) <= slack) {
                    return true;
                }
            }
        }
        return isInside;
    });
}
