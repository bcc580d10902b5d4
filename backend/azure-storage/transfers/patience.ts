import { setTimeout as wait } from "node:timers/promises";
import { SIGN_IN_NEEDED } from "../../azure-environments/requests.ts";
import { ConnectError } from "../../network/connectError.ts";
import { serviceError } from "../serviceErrors.ts";
import { storageError, StorageRefusal, type StorageError } from "../storageErrors.ts";

/** While a service can't be reached (ms): the first pause, and the longest. */
export interface Pauses {
    first: number;
    longest: number;
}

export const usualPauses: Pauses = { first: 1000, longest: 30_000 };

/**
 * So often a service's own fault is taken for one that passes, while other requests get through. After that it is told, or the transfer
 * would never end.
 */
const mostFaults = 8;

const isFault = (error: unknown): boolean => (error as { statusCode?: number }).statusCode === 500;

/** Whether it is worth waiting: for the network, a service that is busy or doesn't answer, or somebody who has to sign in again. */
function passes(refused: unknown): boolean {
    const { category, code } = refused as Partial<StorageError>;
    return refused instanceof ConnectError || category === "unreachable" || code === SIGN_IN_NEEDED;
}

/** How all that a transfer does at once waits for its service. */
export interface Patience {
    /** Does the work again and again until the service lets it through. It gets the number of its try, from 0 on. */
    repeat<Result>(work: (tries: number) => Promise<Result>): Promise<Result>;
    /** What is waited for just now. */
    why(): string | undefined;
}

/** `changed` is called when what is waited for has changed. */
export function createPatience(signal: AbortSignal, changed: () => void, { first, longest }: Pauses = usualPauses): Patience {
    let next = first;
    let pause: Promise<void> | undefined;
    let why: string | undefined;
    /** How much has got through until now. */
    let successes = 0;

    function tell(reason: string | undefined): void {
        if (why !== reason) {
            why = reason;
            changed();
        }
    }

    /** Whatever fails during a pause waits for the same end, so that many works at once don't make it longer. */
    async function rest(): Promise<void> {
        pause ??= wait(next, undefined, { signal }).finally(() => {
            next = Math.min(2 * next, longest);
            pause = undefined;
        });
        await pause;
    }

    return {
        async repeat(work) {
            let faults = 0;
            let seen = successes;
            for (let tries = 0; ; tries++) {
                try {
                    const result = await work(tries);
                    next = first;
                    successes++;
                    if (!pause) {
                        tell(undefined);
                    }
                    return result;
                } catch (error) {
                    const refused = serviceError(error);
                    if (signal.aborted || !passes(refused)) {
                        throw error;
                    }
                    const { message } = refused as Error;
                    faults = !isFault(error) ? 0 : seen === successes ? faults : faults + 1;
                    seen = successes;
                    if (faults > mostFaults) {
                        throw new StorageRefusal(storageError("unknown", message));
                    }
                    tell(message);
                    await rest();
                }
            }
        },
        why: () => why,
    };
}
