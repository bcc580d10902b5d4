import { isChange, isRefused, type FoundCalls, type RecordedCall, type RecordSearch } from "./activity.ts";
import type { AuditFileStore } from "./auditFileStore.ts";

function fits(call: RecordedCall, only: RecordSearch["only"], words: readonly string[]): boolean {
    if ((only === "changes" && !isChange(call)) || (only === "refused" && !isRefused(call))) {
        return false;
    }
    const text = [call.text, call.place?.name, call.database, call.tool, call.client].join(" ").toLowerCase();
    return words.every((word) => text.includes(word));
}

/**
 * Returns the newest calls that match, and what has happened since midnight by this computer's clock. Stops when the caller is no longer
 * waiting.
 */
export async function findCalls(
    record: Pick<AuditFileStore, "newestFirst">,
    { only, words, count }: RecordSearch,
    signal?: AbortSignal,
): Promise<FoundCalls> {
    const wanted = words.toLowerCase().split(/\s+/).filter(Boolean);
    const midnight = new Date().setHours(0, 0, 0, 0);
    const found: FoundCalls = { calls: [], hasMore: false, today: { reads: 0, refused: 0, changes: [] } };
    for await (const call of record.newestFirst()) {
        const isOfToday = call.at >= midnight;
        if (isOfToday && isChange(call)) {
            const { place, rows, outcome, isRunning } = call;
            found.today.changes.push({ place, rows, outcome, isRunning });
        } else if (isOfToday) {
            found.today[isRefused(call) ? "refused" : "reads"]++;
        }
        if (!found.hasMore && fits(call, only, wanted)) {
            if (found.calls.length < count) {
                found.calls.push(call);
            } else {
                found.hasMore = true;
            }
        }
        if ((found.hasMore && !isOfToday) || signal?.aborted) {
            break;
        }
    }
    return found;
}
