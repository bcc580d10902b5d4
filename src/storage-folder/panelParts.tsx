import type { ReactNode } from "react";
import type { StorageHolder, StorageItem } from "../../backend/azure-storage/storageItems.ts";
import { ItemFacts } from "./ItemFacts.tsx";

export interface PanelPartProps {
    tab: string;
    holder: StorageHolder;
    /** One at least. */
    items: readonly StorageItem[];
}

export interface PanelPart {
    name: string;
    applies: (items: readonly StorageItem[]) => boolean;
    Part: (props: PanelPartProps) => ReactNode;
}

/** What the panel below the list shows of the chosen items, from left to right. */
export const panelParts: readonly PanelPart[] = [{ name: "facts", applies: () => true, Part: ItemFacts }];
