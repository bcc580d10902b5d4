import { isShapeColumn, summarizeShape, summarizeShapeStart } from "../../backend/exportTransforms/index.ts";
import { counted } from "../pieces/shownTimes.ts";
import type { GridSource } from "./gridSource.ts";
import { bytesIn } from "./hexadecimal.ts";

/** How a cell describes a shape: "Polygon", followed by "7 points". */
export interface ShapeText {
    name: string;
    size: string;
    isBroken?: boolean;
}

/** Converts a value from the rows, where bytes are written as digits. */
export const shapeValue = ({ kind }: { kind: string }, text: string): string | Uint8Array =>
    kind === "spatial" && /^[\da-f]*$/.test(text) ? bytesIn(text) : text;

/** Undefined if the column has no shapes. `length` is the length of the complete value if `text` is only its beginning. */
export function shapeText({ engine, columns }: GridSource, column: number, text: string, length?: number): ShapeText | undefined {
    const { type, kind } = columns[column]!;
    if (engine === undefined || !isShapeColumn(engine, { type, kind })) {
        return undefined;
    }
    const value = shapeValue({ kind }, text);
    try {
        const summary = length === undefined ? summarizeShape(engine, type, value) : summarizeShapeStart(engine, value, length);
        const { type: shape = "Shape", pointCount, place } = summary;
        if (place) {
            return { name: shape, size: place.map((ordinate) => Number(ordinate.toFixed(6))).join(" ") };
        }
        return { name: shape, size: pointCount === undefined ? "" : pointCount === 0 ? "empty" : counted(pointCount, "point") };
    } catch {
        return { name: "can't be read as a shape", size: "", isBroken: true };
    }
}
