/*
 * Creates the table explorer's typed backend client and ties a pending request to an abort signal
 * while it is awaited.
 */
import { TABLE_EXPLORER_CHANNELS, type TableExplorerRequests } from "../../backend/table-explorer/requests.ts";
import type { Pending } from "../../desktop/requests.ts";
import { backend } from "../backend/index.ts";

export const tableRequests = backend.client<TableExplorerRequests>(TABLE_EXPLORER_CHANNELS);

/** Cancels a request when the signal is aborted. */
export async function until<Part, Answer>(signal: AbortSignal | undefined, pending: Pending<Part, Answer>): Promise<Answer> {
    const cancel = (): void => pending.cancel();
    signal?.addEventListener("abort", cancel);
    try {
        return await pending;
    } finally {
        // A signal can outlive its request, so the listener must go on failure too.
        signal?.removeEventListener("abort", cancel);
    }
}
