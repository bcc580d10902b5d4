import { lazy } from "react";

// The editor's code loads with the first of these components. A Suspense around them shows nothing until then.

/** Two texts side by side, or one above the other if there is little room. F7 goes to the next difference. */
export const TextComparison = lazy(() => import("./TextComparison.tsx"));
