import proj4 from "proj4";
import type { Project } from "../sridLadder.ts";

/** The latitude where the square Web Mercator map ends. */
const highestLatitude = 85.051_129;
const radians = Math.PI / 180;

/** Converts degrees to Web Mercator. Returns NaN for coordinates outside the earth. */
export function mercator(longitude: number, latitude: number): [x: number, y: number] {
    if (!(Math.abs(latitude) <= 90.000_001 && Math.abs(longitude) <= 360)) {
        return [NaN, NaN];
    }
    const held = Math.max(-highestLatitude, Math.min(highestLatitude, latitude)) * radians;
    return [longitude, -Math.log(Math.tan(Math.PI / 4 + held / 2)) / radians];
}

/** Converts coordinates of any reference system to the world map. */
export function projectionOf(definition: string): Project {
    if (definition === "+proj=longlat +datum=WGS84") {
        return mercator;
    }
    const { inverse } = proj4(definition);
    return (x, y) => {
        // proj4 throws an error for NaN.
        const [longitude = NaN, latitude = NaN] = Number.isFinite(x) && Number.isFinite(y) ? inverse([x, y]) : [];
        return mercator(longitude, latitude);
    };
}
