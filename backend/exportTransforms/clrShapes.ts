/*
 * Rebuilds geometries from SQL Server's flat lists of positions, figures and shapes. Shapes name
 * their parent, and shapes and figures store only where their range starts, so the constructor of
 * `ClrShapeTree` first derives the children and the range ends. `build` then descends from a shape
 * and returns GeoJSON, along with the curved form where there is one. Composite curves draw on one
 * shared segment list through a cursor, so figures must be visited in stored order. All arcs of a
 * tree also share one allowance of positions.
 */
import { newArcAllowance } from "./arcs.ts";
import { linearizeCurvedGeometry, type CompoundSegment, type CurvedGeometry, type CurveMember } from "./curves.ts";
import { checkNesting, GeometryError, makeMultiPoint, type Geometry, type Position } from "./geometry.ts";

export interface ClrFigure {
    /** The form of a curve polygon's ring: 1 line, 2 arc, 3 composite curve. */
    attribute: number;
    /**
     * The index of the figure's first position. Its end isn't stored but follows from the next
     * figure.
     */
    pointOffset: number;
}

export interface ClrShape {
    /** -1 for the root. */
    parentOffset: number;
    /** Negative if the shape has no figures. */
    figureOffset: number;
    /**
     * 1 to 3 are point, line and polygon, 4 to 6 their multi forms, 7 a collection, 8 a circular
     * string, 9 a compound curve and 10 a curve polygon.
     */
    type: number;
}

export interface ClrSegment {
    /** An index into `segmentTypes`. */
    type: number;
}

export interface ClrGeometry {
    /**
     * Contains straight lines only; arcs are replaced by short pieces.
     */
    geojson: Geometry;
    curved?: CurvedGeometry;
    /** Only set for a collection that contains a curve. */
    members?: ClrGeometry[];
}

/**
 * The position in this list is the stored type. Types 2 and 3 open a run even if the previous one
 * has the same kind; 0 and 1 continue a run or change its kind.
 */
const segmentTypes: { kind: CompoundSegment["kind"]; opensRun: boolean }[] = [
    { kind: "line", opensRun: false },
    { kind: "arc", opensRun: false },
    { kind: "line", opensRun: true },
    { kind: "arc", opensRun: true },
];

/** SQL Server has no multi-surface. It stores several curve polygons as a collection, so a collection may contain curves, too. */
export function assembleClrGeometry(positions: Position[], figures: ClrFigure[], shapes: ClrShape[], segments: ClrSegment[]): ClrGeometry {
    // Shape 0 is the root. Shapes that don't descend from it are not decoded.
    return new ClrShapeTree(shapes, figures, positions, positions.length, segments).build(0);
}

/** For straight shapes only. */
export function buildClrShape(
    index: number,
    shapes: ClrShape[],
    figures: ClrFigure[],
    positions: Position[],
    positionCount: number,
): Geometry {
    // Without segments, types 8 to 10 end as unsupported shape types.
    return new ClrShapeTree(shapes, figures, positions, positionCount).build(index).geojson;
}

export function decodeClrCurvedShape(
    index: number,
    shapes: ClrShape[],
    figures: ClrFigure[],
    positions: Position[],
    segments: ClrSegment[],
): { geojson: Geometry; curved: CurvedGeometry } {
    return new ClrShapeTree(shapes, figures, positions, positions.length, segments).buildCurved(index);
}

/** Splits a figure into straight and curved runs. `nextSegment` is the first segment of the next composite figure. */
export function splitCompositeFigure(
    positions: Position[],
    segments: ClrSegment[],
    firstSegment: number,
): { runs: CompoundSegment[]; nextSegment: number } {
    const last = positions.length - 1;
    if (last < 1) {
        throw new GeometryError("MS-SSCLRT: composite figure has too few points");
    }
    const runs: CompoundSegment[] = [];
    let run: CompoundSegment | undefined;
    let nextSegment = firstSegment;
    // `at` is the point where the next segment starts. The loop ends once the last point is
    // reached, and the increment has then already moved `nextSegment` past the last one used. Five
    // points with the types 2, 1, 0 give the runs 0-1, 1-3 and 3-4.
    for (let at = 0; at < last; nextSegment++) {
        const segment = segments[nextSegment];
        if (!segment) {
            throw new GeometryError("MS-SSCLRT: composite figure ran out of segments before its points");
        }
        const type = segmentTypes[segment.type];
        // Comes before the check for unknown types, so an unknown type at the start also gets this
        // message.
        if (!run && !type?.opensRun) {
            throw new GeometryError(`MS-SSCLRT: composite run must start with a FIRST_* segment (type ${segment.type})`);
        }
        if (!type) {
            throw new GeometryError(`MS-SSCLRT: unknown segment type ${segment.type}`);
        }
        // A new run repeats the point where the previous one ended, which keeps the curve
        // connected.
        if (!run || type.opensRun || type.kind !== run.kind) {
            run = { kind: type.kind, coordinates: [positions[at]!] };
            runs.push(run);
        }
        // An arc needs a middle and an end point, a line only an end point.
        const end = at + (type.kind === "arc" ? 2 : 1);
        if (end > last) {
            throw new GeometryError("MS-SSCLRT: segment overruns composite figure points");
        }
        while (at < end) {
            run.coordinates.push(positions[++at]!);
        }
    }
    return { runs, nextSegment };
}

/**
 * Holds the lists of one value while it is decoded. Use a new instance for each pass: decoding
 * moves the segment cursor and uses up the arc allowance, and neither is reset.
 */
class ClrShapeTree {
    private readonly shapes: ClrShape[];
    private readonly figures: ClrFigure[];
    private readonly positions: Position[];
    private readonly positionCount: number;
    /** If undefined, curves are refused. */
    private readonly segments: ClrSegment[] | undefined;
    /** The segments of all composite figures are stored one after another, in the order of the figures. */
    private nextSegment = 0;
    /**
     * Shared by the whole tree, so a collection of many curves can't exceed the limit by giving
     * each curve its own.
     */
    private readonly arcAllowance = newArcAllowance();
    private readonly figureEnds: number[];
    private readonly positionEnds: number[];
    /**
     * Child indices in ascending order by parent index. Root shapes are listed under -1.
     */
    private readonly children = new Map<number, number[]>();

    constructor(shapes: ClrShape[], figures: ClrFigure[], positions: Position[], positionCount: number, segments?: ClrSegment[]) {
        this.shapes = shapes;
        this.figures = figures;
        this.positions = positions;
        this.positionCount = positionCount;
        this.segments = segments;
        // Must precede any call of `figuresOf` or `positionsOf`, which look up their ends here.
        this.figureEnds = rangeEnds(shapes, (shape) => shape.figureOffset, figures.length);
        this.positionEnds = rangeEnds(figures, (figure) => figure.pointOffset, positionCount);
        for (const [index, { parentOffset }] of shapes.entries()) {
            // Parents come before their children, so no shape can be its own ancestor.
            if (parentOffset >= index) {
                throw new GeometryError(`MS-SSCLRT: parentOffset ${parentOffset} of shape ${index} is not an earlier shape`);
            }
            const siblings = this.children.get(parentOffset);
            if (siblings) {
                siblings.push(index);
            } else {
                this.children.set(parentOffset, [index]);
            }
        }
    }

    build(index: number, depth = 0): ClrGeometry {
        const type = this.typeOf(index);
        // Without a segment list this is skipped, and curves reach the default case below.
        if (this.segments && type >= 8 && type <= 10) {
            return this.buildCurved(index);
        }
        switch (type) {
            case 1:
                return { geojson: { type: "Point", coordinates: this.point(index) } };
            case 2:
                return { geojson: { type: "LineString", coordinates: this.line(index) } };
            case 3:
                return { geojson: { type: "Polygon", coordinates: this.rings(index) } };
            case 4:
                // Only points are accepted as members. An empty one contributes an empty position.
                return { geojson: makeMultiPoint(this.members(index, 1).map((child) => this.point(child))) };
            case 5: {
                const lines = this.members(index, 2).map((child) => this.line(child));
                return { geojson: { type: "MultiLineString", coordinates: lines } };
            }
            case 6: {
                const polygons = this.members(index, 3).map((child) => this.rings(child));
                return { geojson: { type: "MultiPolygon", coordinates: polygons } };
            }
            case 7:
                return this.collection(index, depth + 1);
            default:
                throw new GeometryError(`Unsupported MS-SSCLRT shape type ${type}`);
        }
    }

    buildCurved(index: number): { geojson: Geometry; curved: CurvedGeometry } {
        const curved = this.curved(index);
        // The arcs are drawn from the tree's allowance, so a curve that fits on its own can still
        // fail after others.
        return { curved, geojson: linearizeCurvedGeometry(curved, this.arcAllowance) };
    }

    private collection(index: number, depth: number): ClrGeometry {
        // Checked before descending, so deeply nested input fails with an error instead of
        // exhausting the call stack.
        checkNesting(depth);
        // Children are built in stored order, which keeps the segment cursor in step with their
        // figures.
        const members = this.members(index).map((child) => this.build(child, depth));
        const geojson: Geometry = { type: "GeometryCollection", geometries: members.map((member) => member.geojson) };
        // Testing `members` too carries a curve in an inner collection up to the outer ones.
        // Otherwise the outer one would be written from its straightened GeoJSON.
        return members.some((member) => member.curved ?? member.members) ? { geojson, members } : { geojson };
    }

    private curved(index: number): CurvedGeometry {
        const type = this.typeOf(index);
        const figures = this.figuresOf(index);
        const [first] = figures;
        switch (type) {
            case 8:
                return { type: "CircularString", coordinates: this.line(index) };
            case 9:
                // An empty compound curve has no figure and must not touch the segment cursor.
                return { type: "CompoundCurve", segments: first === undefined ? [] : this.runs(first) };
            case 10:
                return { type: "CurvePolygon", rings: figures.map((figure) => this.curvedRing(figure)) };
            default:
                throw new GeometryError(`The shape is not a curve (MS-SSCLRT shape type ${type})`);
        }
    }

    private curvedRing(figure: number): CurveMember {
        // Only curve polygons look at the attribute; for other shapes the shape type decides.
        const attribute = this.figures[figure]?.attribute;
        switch (attribute) {
            case 1:
                return { kind: "line", coordinates: this.positionsOf(figure) };
            case 2:
                return { kind: "arc", coordinates: this.positionsOf(figure) };
            case 3:
                return { kind: "compound", segments: this.runs(figure) };
            default:
                throw new GeometryError(`MS-SSCLRT: a ring can't have the figure attribute ${attribute}`);
        }
    }

    private runs(figure: number): CompoundSegment[] {
        // Advances the cursor, so this may run only once per composite figure. With the segments
        // 3, 2, 2, 0, a ring of four points takes the first two, and the next composite ring
        // starts at index 2.
        const { runs, nextSegment } = splitCompositeFigure(this.positionsOf(figure), this.segments ?? [], this.nextSegment);
        this.nextSegment = nextSegment;
        return runs;
    }

    private point(index: number): Position {
        // An empty point becomes an empty position.
        return this.line(index)[0] ?? [];
    }

    private line(index: number): Position[] {
        const [figure] = this.figuresOf(index);
        return figure === undefined ? [] : this.positionsOf(figure);
    }

    private rings(index: number): Position[][] {
        return this.figuresOf(index).map((figure) => this.positionsOf(figure));
    }

    /**
     * Without `type`, members of any type are returned, as a collection needs.
     */
    private members(index: number, type?: number): number[] {
        const members = this.children.get(index) ?? [];
        for (const member of members) {
            if (type !== undefined && this.typeOf(member) !== type) {
                throw new GeometryError(`MS-SSCLRT: a shape of type ${this.typeOf(index)} can't hold one of type ${this.typeOf(member)}`);
            }
        }
        return members;
    }

    /**
     * Reports an index without a shape, such as the root of a value with an empty shape list.
     */
    private typeOf(index: number): number {
        const shape = this.shapes[index];
        if (!shape) {
            throw new GeometryError(`MS-SSCLRT: shape ${index} is missing (${this.shapes.length} shapes)`);
        }
        return shape.type;
    }

    private figuresOf(index: number): number[] {
        const start = this.shapes[index]?.figureOffset ?? -1;
        if (start < 0) {
            return [];
        }
        const end = this.figureEnds[index]!;
        // Has to come before the array is created, because its length would otherwise depend on
        // unchecked offsets.
        checkRange("shape figureOffset", start, end, this.figures.length);
        return Array.from({ length: end - start }, (_, i) => start + i);
    }

    private positionsOf(figure: number): Position[] {
        const start = this.figures[figure]!.pointOffset;
        const end = this.positionEnds[figure]!;
        // `slice` would count a negative offset from the end of the list and silently return the
        // wrong points.
        checkRange("figure pointOffset", start, end, this.positionCount);
        return this.positions.slice(start, end);
    }
}

/** An item's range ends where the next item with a range begins. */
function rangeEnds<T>(items: readonly T[], startOf: (item: T) => number, total: number): number[] {
    // Goes from back to front, with `end` as the start of the nearest later item that has a range.
    // For the offsets 0, 0, -1, 2 and a total of 3, the ends are 0, 2, 2, 3: the first item is
    // empty and the second covers 0 and 1.
    let end = total;
    return items
        .toReversed()
        .map((item) => {
            const itsEnd = end;
            // An item with a negative offset has no range, so the one before it extends past it.
            end = startOf(item) < 0 ? end : startOf(item);
            return itsEnd;
        })
        .toReversed();
}

/** Offsets may only increase. Otherwise a few bytes could use the same points again and again. */
function checkRange(what: string, start: number, end: number, total: number): void {
    // An offset equal to the total is allowed and gives an empty range at the end.
    const outside = [start, end].find((offset) => offset < 0 || offset > total);
    if (outside !== undefined) {
        throw new GeometryError(`MS-SSCLRT: ${what} ${outside} out of range (0..${total})`);
    }
    // `end` is the start of a later item, so the message names that offset and the range it should
    // have been in.
    if (end < start) {
        throw new GeometryError(`MS-SSCLRT: ${what} ${end} out of range (${start}..${total})`);
    }
}
