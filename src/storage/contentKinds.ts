import type { StorageContent } from "../../backend/azure-storage/accounts/requests.ts";
import type { IconName } from "../pieces/Icon.tsx";

interface ContentKind {
    icon: IconName;
    /** Behind its name in the tree; nothing for the usual one. */
    note?: string;
    /** Shows it in a tab of its own, or goes to the tab that does so already. */
    open?: (account: string, name: string) => void;
}

/** What an account holds, in the order of the tree. */
export const contentKinds: Record<StorageContent, ContentKind> = {
    containers: { icon: "folder" },
    shares: { icon: "folder", note: "share" },
    queues: { icon: "index", note: "queue" },
    tables: { icon: "table", note: "table" },
};
