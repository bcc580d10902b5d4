import { create } from "zustand";

/** The text in the sidebar's search field. All trees below it show only what matches. */
export const useSideFilter = create<{ filter: string }>(() => ({ filter: "" }));
