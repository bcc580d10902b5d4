/*
 * Builds the menu entries that open the dialogs for signed addresses and access, handing over the
 * account's id and, for a container or share, its name. Where a condition isn't met, the list
 * holds false instead of an entry.
 */
import type { StorageAccount } from "../../../backend/azure-storage/accounts/storageAccount.ts";
import type { StorageHolder } from "../../../backend/azure-storage/storageItems.ts";
import type { MenuEntries } from "../../pieces/menus.tsx";
import { openAccess, openSignedAddress } from "./storageDialogs.ts";

/** Menu entries in the tree for access to a container or share. */
export const accessMenu = ({ id: account }: StorageAccount, kind: StorageHolder["kind"], name: string): MenuEntries => [
    { label: "Signed address…", icon: "relation", run: () => openSignedAddress({ account, holder: { kind, name } }) },
    kind === "container" && { label: "Who can access it…", icon: "key", run: () => openAccess({ account, container: name }) },
];

/**
 * Offered only if the account is accessed with its key.
 */
export const accountAccessMenu = ({ id: account, access }: StorageAccount): MenuEntries => [
    access === "key" && { label: "Signed address of the account…", icon: "relation", run: () => openSignedAddress({ account }) },
];
