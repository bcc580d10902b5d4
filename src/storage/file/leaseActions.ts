/*
 * Takes, renews, releases and breaks leases for the user. Requests go through `doIt`, which
 * reports a failure as a message and then calls `after`, so the caller can show the item's real
 * state either way. Breaking asks first: in a container the user chooses a delay, elsewhere it is
 * a plain confirmation. If the user cancels, neither the request nor `after` runs.
 */
import type { LeasableItem } from "../../../backend/azure-storage/leases/leasePort.ts";
import { ask, askValues } from "../../pieces/questions.tsx";
import { tell } from "../../pieces/toasts.tsx";
import { leasedName, leaseRequests } from "./heldLeases.ts";

/** In seconds. The service accepts no longer period. */
const longestBreak = 60;

/**
 * `work` has already been started by the caller. This only waits for it.
 */
async function doIt(work: Promise<void>, after: () => void): Promise<void> {
    try {
        await work;
    } catch (error) {
        tell((error as Error).message, { failed: true });
    }
    // Outside the `try`, so it also runs after a failure, and its own errors aren't reported as
    // those of the request.
    after();
}

/** `after` reads the item again, whether the request succeeded or not. */
export const takeLease = (item: LeasableItem, isEndless: boolean, after: () => void): Promise<void> =>
    doIt(leaseRequests.acquire(item, isEndless), after);

export const releaseLease = (item: LeasableItem, after: () => void): Promise<void> => doIt(leaseRequests.release(item), after);

export const renewLease = (item: LeasableItem, after: () => void): Promise<void> => doIt(leaseRequests.renew(item), after);

/** Asks how many more seconds the holder may keep the lease. Undefined if the user cancels. */
async function askSeconds(name: string): Promise<number | undefined> {
    let [given, problem]: (string | undefined)[] = ["0", undefined];
    // Repeats until the entry is valid or the user cancels. A wrong entry stays in the field, with
    // the problem above it.
    for (;;) {
        const values = await askValues({
            title: `Break the lease of ${name}?`,
            text:
                problem
                ?? `The holder can continue for as long as you allow, ${longestBreak} seconds at most. After that, their changes fail.`,
            stay: "Don't break the lease",
            fields: [{ name: "seconds", label: "Seconds to finish", value: given }],
            next: "Break the lease",
        });
        given = values?.get("seconds")?.trim();
        if (given === undefined) {
            return undefined;
        }
        // "0" and "60" pass. "90" matches the pattern but is too large, while "", "-1" and "1.5"
        // don't match at all.
        if (/^\d{1,2}$/.test(given) && Number(given) <= longestBreak) {
            return Number(given);
        }
        problem = `"${given}" isn't a number of seconds from 0 to ${longestBreak}.`;
    }
}

/** Ends somebody else's lease after a confirmation. */
export async function breakLease(item: LeasableItem, after: () => void): Promise<void> {
    const name = leasedName(item);
    if (item.holder.kind === "container") {
        const seconds = await askSeconds(name);
        // Compared with undefined because 0 is a valid answer, which ends the lease at once.
        if (seconds !== undefined) {
            await doIt(leaseRequests.break(item, seconds), after);
        }
        return;
    }
    const choice = await ask({
        title: `Break the lease of ${name}?`,
        text: "It ends immediately. Anything that its holder is currently writing may fail.",
        stay: "Don't break the lease",
        choices: [{ id: "break", label: "Break the lease", kind: "danger" }],
    });
    if (choice) {
        await doIt(leaseRequests.break(item, 0), after);
    }
}
