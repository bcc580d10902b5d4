import { create } from "zustand";
import type { Disk } from "../../../backend/azure-disks/diskPort.ts";
import type { SasTarget } from "../../../backend/azure-storage/sas/sasPort.ts";
import type { StorageHolder } from "../../../backend/azure-storage/storageItems.ts";
import type { DiskPlace } from "../../disks/diskStore.ts";

interface ContainerPlace {
    account: string;
    container: string;
}

interface ItemPlace {
    holder: StorageHolder;
    /** "" for the root. */
    path: string;
}

type StorageDialog =
    | { is: "acl"; place: ItemPlace }
    | { is: "sign"; target: SasTarget }
    | ({ is: "access" } & ContainerPlace)
    | { is: "copyDisk"; place: DiskPlace; disk: Disk }
    | { is: "uploadDisk"; place: DiskPlace; path: string; size: number };

export const useStorageDialog = create<{ open?: StorageDialog }>(() => ({}));

/** Asks what a signed address should allow, and copies it to the clipboard. */
export const openSignedAddress = (target: SasTarget): void => useStorageDialog.setState({ open: { is: "sign", target } });
/** Shows a container's stored access policies, and whether it is public. */
export const openAccess = (place: ContainerPlace): void => useStorageDialog.setState({ open: { is: "access", ...place } });
/** Shows who can access a folder or file in a Data Lake. */
export const openAcl = (place: ItemPlace): void => useStorageDialog.setState({ open: { is: "acl", place } });
export const closeStorageDialog = (): void => useStorageDialog.setState({ open: undefined });

/**
 * For dialogs whose action takes a while. Closes the dialog when the action is done, and returns whether the user had already closed it.
 */
export function closeWhenDone(): () => boolean {
    const { open } = useStorageDialog.getState();
    return () => {
        const isLeft = useStorageDialog.getState().open !== open;
        if (!isLeft) {
            closeStorageDialog();
        }
        return isLeft;
    };
}
