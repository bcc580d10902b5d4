import { setTimeout as wait } from "node:timers/promises";
import { SIGN_IN_NEEDED } from "../../azure-environments/requests.ts";
import { ACCOUNT_MOVED } from "../accounts/storageAccount.ts";
import { ConnectError } from "../../network/connectError.ts";
import { serviceError } from "../serviceErrors.ts";
import { storageError, StorageRefusal, type StorageError } from "../storageErrors.ts";

/** The first and the longest pause while a service can't be reached, in milliseconds. */
export interface Pauses {
    first: number;
    longest: number;
}

export const usualPauses: Pauses = { first: 1000, longest: 30_000 };

/**
 * How often an internal error of the service counts as temporary while other requests succeed. After that the error is reported, or the
 * transfer would never end.
 */
const mostFaults = 8;

const isFault = (error: unknown): boolean => (error as { statusCode?: number }).statusCode === 500;

/**
 * Whether to wait: for the network, for a service that is busy or doesn't answer, or for the user to sign in again or to change an edited
 * account back.
 */
export function passes(refused: unknown): boolean {
    const { category, code } = refused as Partial<StorageError>;
    return refused instanceof ConnectError || category === "unreachable" || code === SIGN_IN_NEEDED || code === ACCOUNT_MOVED;
}

/** Shared by everything that a transfer does at once, so that all of it waits for the service together. */
export interface Patience {
    /** Repeats the work until the service accepts it. `tries` is the number of previous attempts. */
    repeat<Result>(work: (tries: number) => Promise<Result>): Promise<Result>;
    /** Called when something has arrived, since the work may take hours until it succeeds. */
    arrived(): void;
    /** Returns what the transfer is waiting for. */
    why(): string | undefined;
}

/** `changed` is called when the reason for waiting has changed. */
export function createPatience(signal: AbortSignal, changed: () => void, { first, longest }: Pauses = usualPauses): Patience {
    let next = first;
    let pause: Promise<void> | undefined;
    let why: string | undefined;
    /** The number of successful requests so far. */
    let successes = 0;

    function tell(reason: string | undefined): void {
        if (why !== reason) {
            why = reason;
            changed();
        }
    }

    function arrived(): void {
        if (!pause) {
            tell(undefined);
        }
    }

    /** Requests that fail during a pause wait for its end, so that many failures at once don't make it longer. */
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
                    arrived();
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
        arrived,
        why: () => why,
    };
}
