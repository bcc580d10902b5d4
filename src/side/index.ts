import type { ComponentType } from "react";

/** What stands in the side area, from top to bottom. */
export const sideParts: readonly ComponentType[] = [];
