import type { StorageContent } from "../../backend/azure-storage/accounts/requests.ts";
import type { StorageHolder } from "../../backend/azure-storage/storageItems.ts";
import type { StorageAccount } from "../../backend/azure-storage/accounts/storageAccount.ts";
import type { IconName } from "../pieces/Icon.tsx";
import type { MenuEntries } from "../pieces/menus.tsx";
import { deleteHolder, newHolder } from "./folder/containers.ts";
import { accessMenu, accountAccessMenu } from "./properties/accessMenu.ts";
import { openEntitiesTab } from "./entities/openEntities.ts";
import { tableMenu, tablesMenu } from "./entities/tableMenus.ts";
import { deleteQueue, newQueue } from "./queue/queueChanges.tsx";
import { openQueue } from "./queue/openQueue.ts";
import { copyItems, pasteInto } from "../transfers/copying.ts";
import { openFolder } from "./folder/openFolder.ts";

const copyMenu = (holder: StorageHolder): MenuEntries => [
    { label: "Copy its files", icon: "copy", run: () => void copyItems(holder, [""]) },
    { label: "Paste into it", run: () => void pasteInto(holder, "") },
];

interface ContentKind {
    /** The heading for all items of this kind. */
    name: string;
    icon: IconName;
    /** Shown after the item's name in the tree. Empty for the usual kind. */
    note?: string;
    /** Opens the item in its own tab, or activates the existing one. */
    open?: (account: string, name: string) => void;
    /** Additional menu entries for an item. After a change, `readContents` updates the tree. */
    menu?: (account: StorageAccount, name: string) => MenuEntries;
    /** Additional entries for the account's menu, such as creating an item. */
    accountMenu?: (account: StorageAccount) => MenuEntries;
}

/** The kinds of content in an account, in the order of the tree. */
export const contentKinds: Record<StorageContent, ContentKind> = {
    containers: {
        name: "Containers",
        icon: "folder",
        open: (account, name) => openFolder({ account, kind: "container", name }),
        menu: (account, name) => [
            ...copyMenu({ account: account.id, kind: "container", name }),
            ...accessMenu(account, "container", name),
            { label: "Delete…", icon: "delete", run: () => void deleteHolder(account, "container", name) },
        ],
        accountMenu: (account) => [
            { label: "New container…", icon: "add", run: () => void newHolder(account, "container") },
            ...accountAccessMenu(account),
        ],
    },
    shares: {
        name: "File shares",
        icon: "folder",
        note: "share",
        open: (account, name) => openFolder({ account, kind: "share", name }),
        menu: (account, name) => [
            ...copyMenu({ account: account.id, kind: "share", name }),
            ...accessMenu(account, "share", name),
            { label: "Delete…", icon: "delete", run: () => void deleteHolder(account, "share", name) },
        ],
        accountMenu: (account) => [{ label: "New file share…", icon: "add", run: () => void newHolder(account, "share") }],
    },
    tables: { name: "Tables", icon: "table", note: "table", open: openEntitiesTab, menu: tableMenu, accountMenu: tablesMenu },
    queues: {
        name: "Queues",
        icon: "index",
        note: "queue",
        open: openQueue,
        menu: (account, name) => [{ label: "Delete…", icon: "delete", run: () => void deleteQueue(account, name) }],
        accountMenu: (account) => [{ label: "New queue…", icon: "add", run: () => void newQueue(account) }],
    },
};
