import type { ComponentType } from "react";
import { ObjectTree } from "../objectTree/ObjectTree.tsx";
import { StorageTree } from "../storage/StorageTree.tsx";

/** The parts of the sidebar, from top to bottom. */
export const sideParts: readonly ComponentType[] = [ObjectTree, StorageTree];
