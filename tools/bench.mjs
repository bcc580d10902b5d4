// `npm run bench` measures everything, `npm run bench -- spatial` one file of `tools/bench/`.
import { runPackage, setUp } from "./setup.mjs";

await setUp();
await runPackage("tsx", ["tools/bench.ts", ...process.argv.slice(2)]);
