import type { ComponentType } from "react";
import { ObjectTree } from "../objectTree/ObjectTree.tsx";

/** What stands in the side area, from top to bottom. */
export const sideParts: readonly ComponentType[] = [ObjectTree];
