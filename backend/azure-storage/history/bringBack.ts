import type { Call } from "../../../desktop/requests.ts";
import { storageError, StorageRefusal } from "../storageErrors.ts";
import type { StorageHolder } from "../storageItems.ts";
import type { FileContent, HistoryPort } from "./historyPort.ts";
import type { createPromoteHandler } from "./promote/promoteStart.ts";

async function contentsOf(port: HistoryPort, holder: StorageHolder, path: string, signal: AbortSignal): Promise<FileContent[]> {
    const contents: FileContent[] = [];
    for await (const page of port.list(holder, path, signal)) {
        contents.push(...page);
    }
    return contents;
}

/**
 * Restores a deleted file with its last content. If the account keeps no versions, the file is among the deleted ones. Otherwise its
 * content became a version, which has to become the current content again.
 */
export async function bringBack(
    port: HistoryPort,
    promote: ReturnType<typeof createPromoteHandler>,
    call: Call<number>,
    holder: StorageHolder,
    path: string,
): Promise<void> {
    const before = await contentsOf(port, holder, path, call.signal);
    if (before.some(({ deleted }) => deleted)) {
        await port.undelete(holder, path);
    }
    const contents = await contentsOf(port, holder, path, call.signal);
    if (contents.some(({ isCurrent }) => isCurrent)) {
        return;
    }
    const [latest] = contents.filter(({ deleted }) => !deleted).toSorted((one, other) => other.written - one.written);
    if (!latest) {
        throw new StorageRefusal(storageError("missing", "Nothing is left of this file that could be restored."));
    }
    const { version, snapshot } = latest;
    await promote(call, { holder, path, content: { version, snapshot } });
}
