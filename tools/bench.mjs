// `npm run bench` measures everything, `npm run bench -- spatial` one file of `tools/bench/`.
import { bin, run, setUp } from "./setup.mjs";

await setUp();
await run(bin("tsx"), ["tools/bench.ts", ...process.argv.slice(2)]);
