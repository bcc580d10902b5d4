import { looksLikePlan } from "../plan/looksLikePlan.ts";
import { tell, tellWork } from "../pieces/toasts.tsx";
import { importRequests } from "./importRequests.ts";

/** How many bytes are sent to the back end at once. */
const pieceSize = 1 << 20;
const beginningSize = 1000;

/** Whether a dropped file contains rows for a table. Some JSON files are execution plans. */
export async function hasRows(file: File): Promise<boolean> {
    return (
        /\.(?:csv|tsv|xlsx)$/i.test(file.name)
        || (/\.(?:json|jsonl|ndjson)$/i.test(file.name) && !looksLikePlan(await file.slice(0, beginningSize).text()))
    );
}

/** A browser doesn't reveal the paths of dropped files, so the back end gets a copy. Returns its path, or undefined if the user cancels. */
export async function copyDropped(file: File): Promise<string | undefined> {
    const cancelled = new AbortController();
    const { signal } = cancelled;
    const shown = tellWork(`Reading ${file.name}`, () => cancelled.abort());
    try {
        let path: string | undefined;
        for (let at = 0; (at < file.size || path === undefined) && !signal.aborted; at += pieceSize) {
            const piece = new Uint8Array(await file.slice(at, at + pieceSize).arrayBuffer());
            path = await importRequests.keepDropped(file.name, piece, path);
            shown.update(`Reading ${file.name}`, at / Math.max(1, file.size));
        }
        return signal.aborted ? undefined : path;
    } catch (error) {
        tell(`${file.name} could not be read: ${(error as Error).message}`, { failed: true });
        return undefined;
    } finally {
        shown.end();
    }
}
