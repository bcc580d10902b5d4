import type { ComponentType } from "react";
import { ConnectionList } from "../connections/ConnectionList.tsx";

/** What stands in the side area, from top to bottom. */
export const sideParts: readonly ComponentType[] = [ConnectionList];
