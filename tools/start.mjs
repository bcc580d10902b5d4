// Until the window stands: `npm start -- tsql script.sql` prints a script's errors and its tree.
import { bin, run, setUp } from "./setup.mjs";

await setUp();
await run(bin("tsx"), ["tools/tree.ts", ...process.argv.slice(2)]).catch(() => {
    process.exitCode = 1;
});
