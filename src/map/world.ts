import type { Project } from "../sridLadder.ts";
import { projected, shapesOf, type Shape } from "./shapes.ts";

/** The format written by `tools/makeMapData.mjs`: rings and lines as steps from point to point, in hundredths of a degree. */
interface Steps {
    /** Each landmass with its inland seas. */
    land: number[][][];
    borders: number[][];
}

export interface World {
    land: Shape[];
    borders: Shape[];
}

function pointsOf(steps: number[]): [number, number][] {
    let [x, y] = [0, 0];
    return Array.from({ length: steps.length / 2 }, (_, at) => [(x += steps[at * 2]!) / 100, (y += steps[at * 2 + 1]!) / 100]);
}

/** Loads the outlines of the world's land and its borders. */
export async function readWorld(project: Project): Promise<World> {
    const answer = await fetch(new URL("./world.json", import.meta.url));
    const { land, borders } = (await answer.json()) as Steps;
    const placed = (shapes: Shape[]): Shape[] => shapes.flatMap((shape) => projected(shape, project) ?? []);
    return {
        land: placed(land.flatMap((rings) => shapesOf(0, { type: "Polygon", coordinates: rings.map(pointsOf) }))),
        borders: placed(borders.flatMap((steps) => shapesOf(0, { type: "LineString", coordinates: pointsOf(steps) }))),
    };
}
