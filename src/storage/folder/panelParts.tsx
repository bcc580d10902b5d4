/*
 * Decides which parts the side panel consists of for a given selection. Each entry tests the
 * selected items and their container or share, and supplies a body, a header or both. Several
 * entries can apply at once, and their order in the list is the order on screen.
 */
import type { ReactNode } from "react";
import type { StorageHolder, StorageItem } from "../../../backend/azure-storage/storageItems.ts";
import { AclHead } from "../acl/AclHead.tsx";
import { HolderLease } from "../file/HolderLease.tsx";
import { ContainerHead, ContainerPart } from "../properties/ContainerPart.tsx";
import { PropertiesHead, PropertiesPart } from "../properties/PropertiesPart.tsx";
import { FilePreview, hasPreview } from "./FilePreview.tsx";
import { ItemFacts } from "./ItemFacts.tsx";
import { ShareHead, SharePart } from "./SharePart.tsx";

/**
 * What each part and header receives, whichever entry it belongs to.
 */
export interface PanelPartProps {
    tab: string;
    holder: StorageHolder;
    /** Empty if the panel describes the container itself. */
    items: readonly StorageItem[];
}

export interface PanelPart {
    name: string;
    /**
     * Looks at the number of items and the kind of holder. One item selected in a share gives
     * "facts" and "accessList", for example, but neither "properties" nor "lease".
     */
    applies: (items: readonly StorageItem[], holder: StorageHolder) => boolean;
    /**
     * Missing for an entry that only adds to the header, as "accessList" does.
     */
    Part?: (props: PanelPartProps) => ReactNode;
    /** The content for the panel's header: pending changes and their button. */
    Head?: (props: PanelPartProps) => ReactNode;
}

/** The parts of the panel that shows the selected items, from left to right. */
export const panelParts: readonly PanelPart[] = [
    { name: "facts", applies: ({ length }, { kind }) => length > 0 && kind === "share", Part: ItemFacts },
    {
        name: "properties",
        applies: ({ length }, { kind }) => length > 0 && kind === "container",
        Part: PropertiesPart,
        Head: PropertiesHead,
    },
    {
        name: "container",
        // With nothing selected, the container itself is described instead of items.
        applies: ({ length }, { kind }) => length === 0 && kind === "container",
        Part: ContainerPart,
        Head: ContainerHead,
    },
    { name: "accessList", applies: ({ length }) => length <= 1, Head: AclHead },
    { name: "share", applies: ({ length }, { kind }) => length === 0 && kind === "share", Part: SharePart, Head: ShareHead },
    { name: "preview", applies: hasPreview, Part: FilePreview },
    { name: "lease", applies: ({ length }) => length === 0, Part: HolderLease },
];
