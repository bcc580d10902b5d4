import type { StorageHolder, StorageProvider } from "../storageItems.ts";

/** What deleting many items needs of a container or a share. */
export type MutationPort = Pick<StorageProvider, "walk" | "look" | "remove">;

export type MutationPortOf = (holder: StorageHolder) => Promise<MutationPort>;
