import { setTimeout as wait } from "node:timers/promises";
import { createAreaClient, type Areas } from "../areaClient.ts";
import { TRANSFER_CHANNELS, type TransferRequests } from "../azure-storage/transfers/requests.ts";
import type { Transfer, TransferOrder } from "../azure-storage/transfers/transferManagerTypes.ts";
import { counted } from "../counted.ts";
import type { ToolAnswer, ToolCall } from "../mcp-server/toolTable.ts";

/** Transfers that the user has allowed. From then on they belong to the user and continue even if the program that asked for them ends. */
export interface ToolTransfers {
    /** Returns the result, or the progress so far if the transfer takes long. */
    run(order: TransferOrder, title: string, target: string, call: ToolCall): Promise<ToolAnswer>;
    /** Returns the state of a transfer that `run` has started. */
    look(id: string, call: ToolCall): Promise<ToolAnswer>;
}

/** Programs wait a minute for an answer, and the user has already used a part of that. In milliseconds. */
const patience = 20_000;

const isUnderWay = ({ state }: Transfer): boolean => state === "counting" || state === "running" || state === "paused";

export function createToolTransfers(areas: Areas): ToolTransfers {
    const transfers = createAreaClient<TransferRequests>(areas, TRANSFER_CHANNELS);
    const begun = new Set<string>();

    /** Returns the transfer once it has ended, or its current state after some time. */
    async function follow(id: string, { signal, progress }: ToolCall): Promise<Transfer | undefined> {
        const enough = new AbortController();
        let last: Transfer | undefined;
        const watching = transfers.watch({
            signal: AbortSignal.any([signal, enough.signal]),
            send(all) {
                const now = all.find((one) => one.id === id);
                last = now ?? last;
                if (now) {
                    progress(now.files.done, now.files.all, `${counted(now.files.done, "item")} done`);
                }
                // A transfer that the user has removed from the list has also ended.
                if (last && !(now && isUnderWay(now))) {
                    enough.abort();
                }
            },
        });
        // Ending the request ourselves isn't a failure.
        const ended = watching.catch((error: unknown) => {
            if (!enough.signal.aborted) {
                throw error;
            }
        });
        await Promise.race([ended, wait(patience, undefined, { signal: enough.signal, ref: false }).catch(() => {})]);
        enough.abort();
        return last;
    }

    async function tell(id: string, call: ToolCall): Promise<ToolAnswer> {
        const last = await follow(id, call);
        if (!last) {
            throw new Error("This transfer isn't in Pelquin's list any more.");
        }
        const { state, why } = last;
        const { all, done, failed, skipped, there } = last.files;
        const data = { transfer: id, state, all, done, failed, skipped };
        if (isUnderWay(last)) {
            const how = state === "paused" ? "The user has paused it" : "It continues in Pelquin";
            return {
                text: `${how}: ${counted(done, "item")} of ${all.toLocaleString("en")} done. look_at_transfer with ${id} tells more.`,
                data,
            };
        }
        const failures = failed > 0 ? await transfers.failures(call, id) : [];
        const text = [
            `${counted(done, "item")} done${skipped > 0 ? `, ${skipped} skipped because they already existed` : ""}${there > 0 ? `, ${there} left because something new has these names` : ""}${failed > 0 ? `, ${failed} failed` : ""}.`,
            ...(why ? [why] : []),
            ...failures.slice(0, 10).map((failure) => `${failure.path}: ${failure.why}`),
        ].join("\n");
        if (state !== "done" || failed > 0) {
            const next = state === "asks" ? "decides about the rest" : "can retry what failed";
            throw new Error(`${text}\nThe user ${next} in Pelquin's list of transfers.`);
        }
        return { text, data };
    }

    return {
        async run(order, title, target, call) {
            const id = await transfers.start(call, order, title, target);
            begun.add(id);
            return tell(id, call);
        },
        async look(id, call) {
            if (!begun.has(id)) {
                throw new Error(`No tool has started a transfer "${id}".`);
            }
            return tell(id, call);
        },
    };
}
