/*
 * Runs as a worker that keeps a map's shapes, draws them off screen and posts back bitmaps and
 * answers. A "source" message has to come first, since it sets `source`, `content` and `world`,
 * which the other cases read. "rows" and "choice" then change `content`, while "draw" paints it in
 * two layers: a base that is kept between pictures, and a copy of it with selection and labels.
 */
import { decodeShape, shapeWkt } from "../../backend/exportTransforms/index.ts";
import { unpackValues } from "../../backend/sessions/packedValues.ts";
import { draw, drawLabels, type View } from "./drawing.ts";
import { areTexts, MapContent, type ShapeSource } from "./mapContent.ts";
import type { Drawing, FromMap, ToMap } from "./mapMessages.ts";
import { mercator } from "./projections.ts";
import { referenceSystems } from "./referenceSystems.ts";
import { noBounds, shapeAt, widen } from "./shapes.ts";
import { fitted, revealed } from "./views.ts";
import { readWorld, type World } from "./world.ts";

let source: ShapeSource;
let content: MapContent;
let world: World;
/** The picture without selection and names, and the request that it belongs to. */
let base: { canvas: OffscreenCanvas; of: string } | undefined;

const tell = (message: FromMap, transfer: Transferable[] = []): void => self.postMessage(message, { transfer });

function paintBase({ width, height, ratio, look }: Drawing, view: View): OffscreenCanvas {
    // The key compares by value what the base depends on. `chosen` isn't part of it, so a new
    // selection in the same view reuses the canvas.
    const of = JSON.stringify([view, width, height, ratio, look, content.version]);
    if (base?.of !== of) {
        const canvas = new OffscreenCanvas(width * ratio, height * ratio);
        const context = canvas.getContext("2d", { alpha: false })!;
        context.fillStyle = look.background;
        context.fillRect(0, 0, canvas.width, canvas.height);
        // The view's x and y are map units and stay as they are. Only the scale counts pixels: 4
        // pixels per unit become 8 at a ratio of 2.
        const scaled = { ...view, scale: view.scale * ratio };
        const sizes = { lineWidth: ratio, least: 1.5 * ratio, pointSize: 7 * ratio };
        if (!content.isPlane) {
            draw(context, world.land, scaled, { ...sizes, fill: look.land, line: look.coast });
            draw(context, world.borders, scaled, { ...sizes, fill: look.land, line: look.border });
        }
        draw(context, content.shapes, scaled, { ...sizes, fill: `${look.accent}2e`, line: look.accent });
        base = { canvas, of };
    }
    return base.canvas;
}

function paint(drawing: Drawing): void {
    const { width, height, ratio, look, chosen, reveal } = drawing;
    const { shapes, labels, bounds } = content;
    let view = drawing.view ?? fitted(bounds, width, height);
    if (reveal !== undefined) {
        const own = noBounds();
        // A collection has several shapes for one row, so their bounds are joined. If the row has
        // no shape, `own` stays inverted and `revealed` returns the view unchanged.
        shapes.forEach((shape) => shape.row === reveal && widen(own, shape));
        view = revealed(view, own, width, height);
    }
    const below = paintBase(drawing, view);
    // The selection goes onto a copy, as it would otherwise stay in the base.
    // `transferToImageBitmap` also empties its canvas.
    const canvas = new OffscreenCanvas(below.width, below.height);
    const context = canvas.getContext("2d", { alpha: false })!;
    context.drawImage(below, 0, 0);
    // Ranges include both ends: [[2, 4], [7, 7]] selects rows 2, 3, 4 and 7.
    const isChosen = (row: number): boolean => chosen.some(([first, last]) => row >= first && row <= last);
    const scaled = { ...view, scale: view.scale * ratio };
    draw(
        context,
        chosen.length > 0 ? shapes.filter(({ row }) => isChosen(row)) : [],
        scaled,
        // Makes even the smallest selected shape visible.
        { fill: `${look.accent}59`, line: look.accent, lineWidth: 3 * ratio, least: 9 * ratio, pointSize: 12 * ratio },
    );
    drawLabels(context, shapes, labels, scaled, { font: look.font, colour: look.text, halo: `${look.background}99`, ratio }, isChosen);
    const picture = canvas.transferToImageBitmap();
    // Sends the view that was really drawn, which may have been fitted or moved here.
    tell({ is: "drawn", picture, view, bounds }, [picture]);
}

async function take(message: ToMap): Promise<void> {
    switch (message.is) {
        case "source": {
            // Both are awaited before anything is assigned, so a failed load leaves all three
            // variables as they were.
            const [systems, earth] = await Promise.all([referenceSystems(), readWorld(mercator)]);
            source = message.source;
            world = earth;
            content = new MapContent(source, systems);
            break;
        }
        case "rows":
            content.add(message.values, message.labels);
            tell({ is: "standing", standing: content.standing });
            break;
        case "choice":
            content.readAs(message.choice);
            tell({ is: "standing", standing: content.standing });
            break;
        case "draw":
            paint(message.drawing);
            break;
        case "pick":
            // Position and slack must be in map units, because they are compared with the shapes'
            // own coordinates.
            tell({ is: "picked", row: shapeAt(content.shapes, message.x, message.y, message.slack)?.row });
            break;
        case "wkt": {
            const [value] = unpackValues(message.values, areTexts(source));
            // Caught here so that the answer names the row. The handler below would only report a
            // general failure.
            try {
                const shape = decodeShape(source.engine, source.type, value!);
                tell({ is: "wkt", row: message.row, text: shapeWkt(shape) });
            } catch (error) {
                tell({ is: "wkt", row: message.row, why: (error as Error).message });
            }
            break;
        }
    }
}

/** Messages are handled one after the other, since the first one waits for files to load. */
let taken = Promise.resolve();
self.addEventListener("message", ({ data }: MessageEvent<ToMap>) => {
    // The `catch` belongs to each link of the chain. Without it, one failed message would leave
    // the chain rejected, and later ones would be skipped.
    taken = taken.then(() => take(data)).catch((error: Error) => tell({ is: "failed", why: error.message }));
});
