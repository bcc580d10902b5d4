// Starts Pelquin. `npm start -- --no-window` only prints the address, to open in a browser.
import { existsSync } from "node:fs";
import { join } from "node:path";
import { pathToFileURL } from "node:url";
import { buildApp, builtApp, setUp } from "./setup.mjs";

await setUp();
if (!existsSync(builtApp())) {
    console.log("Building Pelquin ...");
}
const app = await buildApp();
await import(pathToFileURL(join(app, "backend/main.js")).href);
