import type { StorageHolder, StorageProvider } from "../storageItems.ts";

/** The operations on a container or share that are needed to delete many items. */
export type MutationPort = Pick<StorageProvider, "walk" | "look" | "remove">;

export type MutationPortOf = (holder: StorageHolder) => Promise<MutationPort>;
