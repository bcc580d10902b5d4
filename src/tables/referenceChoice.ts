import { create } from "zustand";
import type { TableModel } from "./tableModel.ts";

/** The table in whose active cell a row of another table is being chosen. */
export const useReferenceChoice = create<{ tab?: string; model?: TableModel }>(() => ({}));
