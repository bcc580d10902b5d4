export { fromCanonical } from "./fromCanonical.ts";
export { toCanonical } from "./toCanonical.ts";
