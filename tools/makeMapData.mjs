// @ts-nocheck -- its packages usually aren't installed
// Writes the geographic data for the map. The results are committed, so the packages that this needs aren't installed with the
// others. To create the data again:
//
//     npm install --no-save epsg-index@2.0.0 proj4-list@1.0.4 world-atlas@2.0.2 topojson-client@3.1.0 d3-geo@3.1.2
//     node tools/makeMapData.mjs src/map
import { readFileSync, writeFileSync } from "node:fs";
import { createRequire } from "node:module";
import { join } from "node:path";
import { geoEquirectangular, geoStream } from "d3-geo";
import proj4 from "proj4";
import { feature, mesh } from "topojson-client";

const require = createRequire(import.meta.url);
const [folder] = process.argv.slice(2);

const unused = () => {};
const short = (definition) => definition.replace(/ ?\+(?:no_defs|type=crs)/g, "").trim();
// If a grid file is missing, proj4 returns no numbers. "@null" and "null" need no file.
const needsFile = (definition) => /\+nadgrids=(?!@|null)/.test(definition);

/** A line for each reference system: its number, its name and its proj4 definition, separated by tabs. */
function referenceSystems() {
    const others = require("proj4-list");
    return Object.values(require("epsg-index/all.json")).flatMap(({ code, kind, name, proj4: definition }) => {
        if (!definition || !/PROJCRS|GEOGCRS/.test(kind)) {
            return [];
        }
        const other = others[`EPSG:${code}`]?.[1];
        const usable = !needsFile(definition)
            ? definition
            : other && !needsFile(other)
              ? other
              : definition.replace(/\+nadgrids=(?:"[^"]*"|\S+)/, "+towgs84=0,0,0");
        try {
            proj4(short(usable));
            return `${code}\t${name}\t${short(usable)}`;
        } catch {
            // One of the few projections that proj4 doesn't support.
            return [];
        }
    });
}

/**
 * Land and borders, cut at the 180th meridian. Each ring or line is a list of steps from point to point, in hundredths of a degree.
 * The rings of each piece of land are grouped.
 */
function world() {
    const countries = JSON.parse(readFileSync(require.resolve("world-atlas/countries-50m.json"), "utf8"));
    const degrees = geoEquirectangular()
        .scale(180 / Math.PI)
        .translate([0, 0])
        .precision(0);
    const stepsOf = (object) => {
        const groups = [[]];
        let points = [];
        const finish = () => {
            let [x, y] = [0, 0];
            const steps = [];
            for (const [longitude, south] of points) {
                const [nextX, nextY] = [Math.round(longitude * 100), Math.round(-south * 100)];
                if (steps.length === 0 || nextX !== x || nextY !== y) {
                    steps.push(nextX - x, nextY - y);
                    [x, y] = [nextX, nextY];
                }
            }
            if (steps.length > 4) {
                groups.at(-1).push(steps);
            }
        };
        geoStream(
            object,
            degrees.stream({
                point: (x, y) => points.push([x, y]),
                lineStart() {
                    points = [];
                },
                lineEnd: finish,
                polygonStart: () => groups.push([]),
                polygonEnd: unused,
                sphere: unused,
            }),
        );
        return groups.filter((lines) => lines.length > 0);
    };
    return {
        land: stepsOf(feature(countries, countries.objects.land)),
        borders: stepsOf(mesh(countries, countries.objects.countries, (one, other) => one !== other)).flat(),
    };
}

writeFileSync(join(folder, "referenceSystems.txt"), `${referenceSystems().join("\n")}\n`);
writeFileSync(join(folder, "world.json"), `${JSON.stringify(world())}\n`);
