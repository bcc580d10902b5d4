import { create } from "zustand";

/** What was typed into the side's field. Every tree below it shows what fits. */
export const useSideFilter = create<{ filter: string }>(() => ({ filter: "" }));
