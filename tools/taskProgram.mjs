// Starts a back-end process from its sources, for tests. The app itself starts its processes from the build.
import { register } from "tsx/esm/api";

register();
await import("../backend/processes/process.ts");
