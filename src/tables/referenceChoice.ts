import { create } from "zustand";
import type { TableModel } from "./tableModel.ts";

/** The table for whose active cell the user is choosing a row of another table. */
export const useReferenceChoice = create<{ tab?: string; model?: TableModel }>(() => ({}));
