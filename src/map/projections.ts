import proj4 from "proj4";
import type { Project } from "../sridLadder.ts";

/** Where the square map of the earth ends. */
const highestLatitude = 85.051_129;
const radians = Math.PI / 180;

/** Degrees to the map of the earth as the web draws it. No number for what is no place on earth. */
export function mercator(longitude: number, latitude: number): [x: number, y: number] {
    if (!(Math.abs(latitude) <= 90.000_001 && Math.abs(longitude) <= 360)) {
        return [NaN, NaN];
    }
    const held = Math.max(-highestLatitude, Math.min(highestLatitude, latitude)) * radians;
    return [longitude, -Math.log(Math.tan(Math.PI / 4 + held / 2)) / radians];
}

/** Coordinates of any reference system to the map of the earth. */
export function projectionOf(definition: string): Project {
    if (definition === "+proj=longlat +datum=WGS84") {
        return mercator;
    }
    const { inverse } = proj4(definition);
    return (x, y) => {
        // It doesn't take what is no number.
        const [longitude = NaN, latitude = NaN] = Number.isFinite(x) && Number.isFinite(y) ? inverse([x, y]) : [];
        return mercator(longitude, latitude);
    };
}
