/*
 * Tests the map in a real window, against a small SQLite database with four places: two points,
 * one row without a shape, and one with damaged bytes. The test opens the table and its map,
 * selects a row by clicking its shape, and then brings a shape back into view by clicking its row.
 */
import { writeFileSync } from "node:fs";
import { join } from "node:path";
import { DatabaseSync } from "@photostructure/sqlite";
import { expect, test } from "vitest";
import { windowForEachTest } from "../../tools/windowTest.ts";

/** A point in GeoPackage's format. */
function point(x: number, y: number): Buffer {
    // The coordinates overwrite the zeros at the end: `x` takes bytes 13 to 20, `y` bytes 21 to
    // 28.
    const bytes = Buffer.from("47500001e6100000010100000000000000000000000000000000000000", "hex");
    bytes.writeDoubleLE(x, 13);
    bytes.writeDoubleLE(y, 21);
    return bytes;
}

const window = windowForEachTest((userData) => {
    const file = join(userData, "places.db");
    const database = new DatabaseSync(file);
    database.exec("create table place(id integer primary key, name text, geom point)");
    const add = database.prepare("insert into place(name, geom) values(?, ?)");
    add.run("West", point(0, 0));
    add.run("East", point(40, 0));
    add.run("Nowhere", null);
    // 20 bytes end one byte before `x` is complete, and `y` is missing entirely.
    add.run("Broken", point(1, 1).subarray(0, 20));
    database.close();
    writeFileSync(join(userData, "connections.json"), JSON.stringify([{ id: "places", engine: "sqlite", name: "Places", file }]));
});

test("selecting a shape selects its row, and the other way round", async () => {
    const { page } = window;
    await page.getByRole("treeitem", { name: "Places" }).click();
    await page.keyboard.press("ArrowRight");
    await page.getByRole("treeitem", { name: "Tables" }).click();
    await page.keyboard.press("ArrowRight");
    await page.getByRole("treeitem", { name: "place", exact: true }).dblclick();
    await page.getByText("can't be read as a shape").waitFor();
    await page.getByRole("button", { name: "Show the shapes on a map" }).click();
    // Only West and East count as shown; the empty and the damaged row make up the rest of the
    // four.
    await page.getByText("2 of 4 rows on the map, WGS 84, EPSG 4326, from the values").waitFor();
    await page.getByText("Broken can't be read").waitFor();
    const chosen = page.locator(".map-shape");
    // The first row is active from the start, so its text appears without a click.
    await chosen.getByText("POINT (0 0)").waitFor();

    // All shapes are visible and take up 90% of the width.
    const map = page.getByRole("application", { name: "Map with 2 shapes" });
    const { width, height } = (await map.boundingBox())!;
    // With 5% left free on each side, West (0) lies at 5% of the width and East (40) at 95%. Both
    // have the same `y`, hence half the height.
    await map.click({ position: { x: width * 0.95, y: height / 2 } });
    // East is the second row, which is 1 when counted from 0.
    await expect.poll(() => page.locator(".grid-cell.active").getAttribute("id")).toMatch(/-1-0$/);
    await chosen.getByText("POINT (40 0)").waitFor();

    // A shape that was moved out of view comes back when its row is selected.
    for (let step = 0; step < 12; step++) {
        // The click on the map has moved the focus there, so these keys move the picture and not
        // the active cell.
        await page.keyboard.press("ArrowRight");
    }
    await page.getByRole("gridcell", { name: "West" }).click();
    await chosen.getByText("POINT (0 0)").waitFor();
    await expect
        .poll(async () => {
            // The click is repeated with each poll, because West may not have reached the middle
            // at the first attempt.
            await map.click({ position: { x: width / 2, y: height / 2 } });
            return page.locator(".grid-line .grid-number.chosen").allTextContents();
        })
        .toEqual(["1"]);
});
