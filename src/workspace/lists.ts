import { create } from "zustand";

/** The lists that lie over the window and are searched by typing: commands, open tabs; "name" asks for a tab's name. */
export type ListId = "commands" | "tabs" | "name";

export const useOpenList = create<{ list: ListId | undefined }>(() => ({ list: undefined }));

export const openList = (list: ListId): void => useOpenList.setState({ list });
export const closeList = (): void => useOpenList.setState({ list: undefined });
