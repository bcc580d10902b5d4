// The messages between the window and the map's worker.
import type { PackedValues } from "../../backend/sessions/packedValues.ts";
import type { Bounds } from "../sridLadder.ts";
import type { View } from "./drawing.ts";
import type { MapStanding, ShapeSource } from "./mapContent.ts";

/** The colours and font of the current theme. */
export interface Look {
    background: string;
    land: string;
    coast: string;
    border: string;
    accent: string;
    text: string;
    font: string;
}

/** A request for a picture. Sizes are in window pixels. */
export interface Drawing {
    /** Undefined to show all shapes. */
    view?: View;
    width: number;
    height: number;
    /** Screen pixels per window pixel. */
    ratio: number;
    look: Look;
    /** The selected rows, as pairs of first and last. */
    chosen: [first: number, last: number][];
    /** A row that must be visible. */
    reveal?: number;
}

export type ToMap =
    /** Starts an empty map. */
    | { is: "source"; source: ShapeSource }
    /** The next rows. */
    | { is: "rows"; values: PackedValues; labels: (string | null)[] }
    | { is: "choice"; choice: number | undefined }
    | { is: "draw"; drawing: Drawing }
    /** Asks for the row at a position on the map. */
    | { is: "pick"; x: number; y: number; slack: number }
    | { is: "wkt"; row: number; values: PackedValues };

export type FromMap =
    | { is: "standing"; standing: MapStanding }
    /** `view` is the part of the map that the picture shows. */
    | { is: "drawn"; picture: ImageBitmap; view: View; bounds: Bounds }
    | { is: "picked"; row: number | undefined }
    /** The shape's text, or the reason why there is none. */
    | { is: "wkt"; row: number; text: string }
    | { is: "wkt"; row: number; why: string }
    | { is: "failed"; why: string };
