import { createHnsProvider } from "../hns/hnsProvider.ts";
import type { StorageProvider } from "../storageItems.ts";
import type { FileSharePort } from "./fileSharePort.ts";

export const createFileProvider = (port: FileSharePort): StorageProvider =>
    createHnsProvider({
        ...port,
        async *all(share, folder, signal) {
            const waiting = [folder];
            for (let next = waiting.pop(); next !== undefined; next = waiting.pop()) {
                for await (const page of port.level(share, next, signal)) {
                    waiting.push(...page.filter(({ kind }) => kind === "folder").map(({ path }) => path));
                    yield page;
                }
            }
        },
    });
