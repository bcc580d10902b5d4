import { create } from "zustand";
import type { StorageHolder } from "../../../backend/azure-storage/storageItems.ts";
import { lakeRequests } from "./lakeRequests.ts";

/** Whether accounts are Data Lakes, by account id, if it has been requested. */
const useLakes = create<{ known: ReadonlyMap<string, boolean> }>(() => ({ known: new Map() }));

const put = (account: string, isLake: boolean | undefined): void =>
    useLakes.setState(({ known }) => {
        const next = new Map(known);
        if (isLake === undefined) {
            next.delete(account);
        } else {
            next.set(account, isLake);
        }
        return { known: next };
    });

/** Finds out whether the account is a Data Lake. */
export function learnLake(holder: StorageHolder): void {
    if (holder.kind === "container" && !useLakes.getState().known.has(holder.account)) {
        put(holder.account, false);
        // If the request fails, the next tab tries again.
        lakeRequests.isDataLake(holder).then(
            (isLake) => put(holder.account, isLake),
            () => put(holder.account, undefined),
        );
    }
}

const isLake = ({ kind, account }: StorageHolder, known: ReadonlyMap<string, boolean>): boolean =>
    kind === "container" && known.get(account) === true;

/** Whether folders and files there have access lists, as far as known. */
export const isInLake = (holder: StorageHolder): boolean => isLake(holder, useLakes.getState().known);
export const useIsInLake = (holder: StorageHolder): boolean => useLakes(({ known }) => isLake(holder, known));
