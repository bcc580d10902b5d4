import { lazy } from "react";

// The editor's code comes with the first; a Suspense around them shows nothing until then.

/** Two texts side by side, or one below the other where there is little room. F7 goes to the next difference. */
export const TextComparison = lazy(() => import("./TextComparison.tsx"));
