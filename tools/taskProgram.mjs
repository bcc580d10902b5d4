// Starts a process of the back end from its sources, for tests: the app's own ones start from the build.
import { register } from "tsx/esm/api";

register();
await import("../backend/processes/process.ts");
