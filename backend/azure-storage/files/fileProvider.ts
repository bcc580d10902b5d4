/*
 * Builds the provider for file shares from a port that lists one folder level, by adding a listing
 * of whole trees.
 */
import { createHnsProvider } from "../hns/hnsProvider.ts";
import type { StorageProvider } from "../storageItems.ts";
import type { FileSharePort } from "./fileSharePort.ts";

/** The service only lists one folder at a time, so many folders would take minutes one after another. */
const listedAtOnce = 8;

export const createFileProvider = (port: FileSharePort): StorageProvider =>
    createHnsProvider({
        ...port,
        async *all(share, folder, signal) {
            // Folders found but not listed yet. It grows while pages are read.
            const waiting = [folder];
            while (waiting.length > 0) {
                // Takes up to eight from the end, so deeper folders come first and the list stays
                // short.
                const lists = waiting.splice(-listedAtOnce).map((path) => port.level(share, path, signal));
                // Only first pages load together.
                const firstPages = await Promise.all(lists.map((list) => list.next()));
                for (const [at, list] of lists.entries()) {
                    for (let page = firstPages[at]!; !page.done; page = await list.next()) {
                        waiting.push(...page.value.filter(({ kind }) => kind === "folder").map(({ path }) => path));
                        yield page.value;
                    }
                }
            }
        },
    });
