import { create } from "zustand";

/** The searchable lists above the window: commands and open tabs. "name" asks for a tab's name. */
export type ListId = "commands" | "tabs" | "name";

export const useOpenList = create<{ list: ListId | undefined }>(() => ({ list: undefined }));

export const openList = (list: ListId): void => useOpenList.setState({ list });
export const closeList = (): void => useOpenList.setState({ list: undefined });
