import { createAreaClient } from "../areaClient.ts";
import { TRANSFER_CHANNELS, type TransferRequests } from "../azure-storage/transfers/requests.ts";
import type { Transfer, TransferOrder } from "../azure-storage/transfers/transferManagerTypes.ts";
import type { ToolAnswer, ToolCall } from "../mcp-server/toolTable.ts";
import { counted, type StorageToolSurroundings } from "./storageAccess.ts";

/** Those that go on by themselves, or when the user lets them. */
const isUnderWay = ({ state }: Transfer): boolean => state === "counting" || state === "running" || state === "paused";
/** For the answer to a cancel (ms). */
const patience = 10_000;

/** Runs a transfer, which the user sees in the window, and says how it has ended. A caller who gives up ends it. */
export async function runTransfer(
    { areas }: Pick<StorageToolSurroundings, "areas">,
    order: TransferOrder,
    title: string,
    target: string,
    call: ToolCall,
): Promise<ToolAnswer> {
    const transfers = createAreaClient<TransferRequests>(areas, TRANSFER_CHANNELS);
    call.signal.throwIfAborted();
    const id = await transfers.start({ signal: call.signal }, order, title, target);
    const ended = new AbortController();
    let last: Transfer | undefined;
    try {
        await transfers.watch({
            signal: AbortSignal.any([call.signal, ended.signal]),
            send(all) {
                last = all.find((one) => one.id === id) ?? last;
                if (last) {
                    call.progress(last.files.done, last.files.all, `${counted(last.files.done, "file")} done`);
                }
                // One that the user has taken from the list is over, too.
                if (last && (!isUnderWay(last) || !all.some((one) => one.id === id))) {
                    ended.abort();
                }
            },
        });
    } catch (error) {
        if (!ended.signal.aborted && !call.signal.aborted) {
            throw error;
        }
    }
    if (!last || isUnderWay(last)) {
        await transfers.cancel({ signal: AbortSignal.timeout(patience) }, id);
        throw new Error("This was cancelled. What was whole by then stays.");
    }
    const { done, failed, skipped } = last.files;
    const failures = failed > 0 ? await transfers.failures(call, id) : [];
    const text = [
        `${counted(done, "file")} done${skipped > 0 ? `, ${skipped} skipped since they were there already` : ""}${failed > 0 ? `, ${failed} failed` : ""}.`,
        ...(last.why ? [last.why] : []),
        ...failures.slice(0, 10).map(({ path, why }) => `${path}: ${why}`),
    ].join("\n");
    if (last.state !== "done" || failed > 0) {
        throw new Error(`${text}\nThe user can try what failed again in Pelquin's list of transfers.`);
    }
    return { text, data: { done, skipped } };
}
