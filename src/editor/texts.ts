import { lazy } from "react";

// Texts to be read, wherever the window needs them. The editor's code comes with the first; a Suspense around them shows nothing until then.

/** One text, in the colours of its language. */
export const TextViewer = lazy(() => import("./TextViewer.tsx"));

/** Two texts side by side, or one below the other where there is little room. F7 goes to the next difference. */
export const TextComparison = lazy(() => import("./TextComparison.tsx"));
