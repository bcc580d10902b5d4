// Starts Pelquin; `npm start -- --no-window` leaves it to you to open the address in a browser.
import { join } from "node:path";
import { pathToFileURL } from "node:url";
import { buildApp, setUp } from "./setup.mjs";

await setUp();
const app = await buildApp();
await import(pathToFileURL(join(app, "backend/main.js")).href);
