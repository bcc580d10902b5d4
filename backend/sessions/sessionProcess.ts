import { setTimeout as wait } from "node:timers/promises";
import { errorOf } from "../../desktop/openQuestions.ts";
import { placeOf, type SavedConnection, type Target } from "../connections/savedConnection.ts";
import type { Processes } from "../processes/processes.ts";
import type { SessionOrder, SessionReport } from "./protocol.ts";

/** How long a session may take to disconnect from its server (ms). */
const closePatience = 500;
/**
 * The same while a server runs a statement. MySQL is told to stop it over a second connection. If the process were killed before that, a
 * distant server would finish the statement and commit it.
 */
const stopPatience = 10_000;

const works: ReadonlySet<SessionOrder["do"]> = new Set(["run", "query", "explain"]);
const endsOfWork: ReadonlySet<SessionReport["is"]> = new Set(["ran", "answered", "explained"]);

/** The server, whichever of its databases a connection opens. */
const serverOf = (connection: SavedConnection): string => placeOf({ ...connection, database: undefined, schema: undefined });

/** All open sessions of this back end, with their servers' numbers for them. */
const openSessions = new Set<{ server: string; number: string }>();

/** The numbers of this back end's own sessions on the server of a connection, including those opened through other connections. */
export function ownSessionNumbers(connection: SavedConnection): Set<string> {
    const server = serverOf(connection);
    return new Set([...openSessions].filter((session) => session.server === server).map(({ number }) => number));
}

export type Opened = SessionReport & { is: "opened" };

interface Listeners {
    report: (report: SessionReport) => void;
    /** Called once if the session ends by itself. `wasIdle` is true if the server never received the statement that was about to run. */
    lost: (why: string, wasIdle: boolean) => void;
}

/** An open session, which runs in its own process. */
export interface SessionProcess {
    opened: Opened;
    order: (order: SessionOrder) => void;
    /** Stops what runs and disconnects, or kills the process if that takes too long. No listener is called after this. */
    end: () => Promise<void>;
    /** Kills the process immediately. */
    kill: () => void;
}

/** Opens a session; every part of the back end does so here. `signal` only cancels the opening: an open session ends with `end`. */
export async function openSessionProcess(
    processes: Processes,
    target: Target,
    { report, lost }: Listeners,
    signal?: AbortSignal,
): Promise<SessionProcess> {
    signal?.throwIfAborted();
    let phase: "opening" | "open" | "over" = "opening";
    let isAtWork = false;
    /** Why the session could not be opened. */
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
            openSessions.delete(listed);
            lost(why, wasIdle);
        }
    };
    const listed = { server: serverOf(target.connection), number: "" };
    const child = processes.start("session", (given) => {
        if ("standing" in given) {
            // A script can move on to another database, which PostgreSQL only allows in a new session.
            listed.number = given.standing.number;
        }
        isAtWork &&= !endsOfWork.has(given.is);
        if (given.is === "opened") {
            settle(given);
        } else if (given.is === "refused") {
            refuse(errorOf(given.failure));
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
    openSessions.add(listed);
    return {
        opened,
        order(order) {
            isAtWork ||= works.has(order.do);
            child.order(order);
        },
        kill: child.kill,
        async end() {
            phase = "over";
            openSessions.delete(listed);
            // SQLite runs in the process itself.
            const patience = isAtWork && target.connection.engine !== "sqlite" ? stopPatience : closePatience;
            child.order({ do: "cancel" });
            child.order({ do: "close" });
            await Promise.race([child.ended, wait(patience, undefined, { ref: false })]);
            child.kill();
            await child.ended;
        },
    };
}
