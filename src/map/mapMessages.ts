// What the window and the map's worker tell each other.
import type { PackedValues } from "../../backend/sessions/packedValues.ts";
import type { Bounds } from "../sridLadder.ts";
import type { View } from "./drawing.ts";
import type { MapStanding, ShapeSource } from "./mapContent.ts";

/** The colours in force, and the letters. */
export interface Look {
    background: string;
    land: string;
    coast: string;
    border: string;
    accent: string;
    text: string;
    font: string;
}

/** How the picture shall be. Sizes are those of the window's pixels. */
export interface Drawing {
    /** Missing where everything shall be in sight. */
    view?: View;
    width: number;
    height: number;
    /** Pixels of the screen for one of the window. */
    ratio: number;
    look: Look;
    /** First and last rows that are chosen. */
    chosen: [first: number, last: number][];
    /** A row that has to be in sight. */
    reveal?: number;
}

export type ToMap =
    /** Begins a map without any rows. */
    | { is: "source"; source: ShapeSource }
    /** The next rows. */
    | { is: "rows"; values: PackedValues; labels: (string | null)[] }
    | { is: "choice"; choice: number | undefined }
    | { is: "draw"; drawing: Drawing }
    /** Asks for the row at a place of the map. */
    | { is: "pick"; x: number; y: number; slack: number }
    | { is: "wkt"; values: PackedValues };

export type FromMap =
    | { is: "standing"; standing: MapStanding }
    /** `view` is what it shows. */
    | { is: "drawn"; picture: ImageBitmap; view: View; bounds: Bounds }
    | { is: "picked"; row: number | undefined }
    /** The text, or why there is none. */
    | { is: "wkt"; text: string }
    | { is: "wkt"; why: string }
    | { is: "failed"; why: string };
