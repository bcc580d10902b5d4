import { setTimeout as wait } from "node:timers/promises";
import type { Failure } from "../../desktop/requests.ts";
import type { Target } from "../connections/savedConnection.ts";
import type { Processes } from "../processes/processes.ts";
import type { SessionOrder, SessionReport } from "./protocol.ts";

/** How long a session may take (ms) to take its leave of the server. */
const closePatience = 500;

export type Opened = SessionReport & { is: "opened" };

interface Listeners {
    report: (report: SessionReport) => void;
    /** Called once, when the session has ended without having been told to. `wasIdle` when the server knows nothing of the statement that was to run. */
    lost: (why: string, wasIdle: boolean) => void;
}

/** An open session in its own process. */
export interface SessionProcess {
    opened: Opened;
    order: (order: SessionOrder) => void;
    /** Ends it in good order, or else by force. From the call on nothing is told any more. */
    end: () => Promise<void>;
    /** Ends it at once, whatever it does. */
    kill: () => void;
}

const asError = (failure: Failure): Error => Object.assign(new Error(failure.message), failure);

/** The one way to a session. `signal` breaks off the opening; an open session is ended by `end`. */
export async function openSessionProcess(
    processes: Processes,
    target: Target,
    { report, lost }: Listeners,
    signal?: AbortSignal,
): Promise<SessionProcess> {
    signal?.throwIfAborted();
    let phase: "opening" | "open" | "over" = "opening";
    /** Why it could not be opened. */
    let failure: Error | undefined;
    let settle!: (opened?: Opened) => void;
    const settled = new Promise<Opened | undefined>((resolve) => {
        settle = resolve;
    });

    const refuse = (error: Error): void => {
        failure ??= error;
        settle();
    };
    const lose = (why: string, wasIdle = false): void => {
        if (phase === "opening") {
            refuse(new Error(why));
        } else if (phase === "open") {
            phase = "over";
            lost(why, wasIdle);
        }
    };
    const child = processes.start("session", (given) => {
        if (given.is === "opened") {
            settle(given);
        } else if (given.is === "refused") {
            refuse(asError(given.failure));
        } else if (given.is === "lost") {
            lose(given.why, given.wasIdle);
        } else if (phase === "open") {
            report(given);
        }
    });
    void child.ended.then((how) => lose(`The session's process ended unexpectedly: ${how}.`));

    const giveUp = (): void => {
        child.kill();
        refuse(signal!.reason as Error);
    };
    signal?.addEventListener("abort", giveUp);
    child.order({ do: "open", target });
    const opened = await settled;
    signal?.removeEventListener("abort", giveUp);
    if (failure || !opened) {
        phase = "over";
        throw failure;
    }
    phase = "open";
    return {
        opened,
        order: child.order,
        kill: child.kill,
        async end() {
            phase = "over";
            child.order({ do: "cancel" });
            child.order({ do: "close" });
            await Promise.race([child.ended, wait(closePatience)]);
            child.kill();
            await child.ended;
        },
    };
}
