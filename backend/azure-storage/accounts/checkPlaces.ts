import { storageError, StorageRefusal } from "../storageErrors.ts";

/** Refuses to try something again if the account has been edited since, and leads to other files with the same names. */
export function checkPlaces(before: string | undefined, now: string): void {
    if (before !== undefined && before !== now) {
        throw new StorageRefusal(storageError("conflict", "The account now leads elsewhere, so nothing was tried again there."));
    }
}
