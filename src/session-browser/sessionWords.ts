/*
 * Turns the rows of a session list into short English sentences. `whatMatters` tries its cases in
 * a fixed order and returns at the first that applies: sessions that block others, sessions
 * waiting for a lock whose holder is unknown, sessions waiting for a replica, and finally a server
 * where nothing waits. The other functions supply the names and durations for these sentences.
 * Nothing here changes the rows or keeps state.
 */
import { waitsForReplica, type ServerSession } from "../../backend/session-browser/sessionTypes.ts";
import { counted, shownDuration } from "../pieces/shownTimes.ts";
import { hasForgotten, type SessionRow } from "./blockingRows.ts";

/** Numbers up to zero are holders of locks that have no session. */
export const nameOf = ({ id, program }: ServerSession): string =>
    Number(id) > 0 ? `Session ${id}` : `${program[0]?.toUpperCase()}${program.slice(1)}`;

/**
 * Missing or empty parts are dropped together with their comma: user "app" and host "pc1" without
 * a program give "app, pc1".
 */
export const whoIs = ({ user, program, host }: ServerSession): string => [user, program, host].filter(Boolean).join(", ");

/**
 * An unknown duration gives an empty text, and anything below one second gives "0 s". Fractions
 * are cut off, so 61.9 is passed on as 61000 milliseconds.
 */
export const shownSeconds = (seconds: number | undefined): string =>
    seconds === undefined ? "" : seconds < 1 ? "0 s" : shownDuration(Math.floor(seconds) * 1000);

/**
 * The leading 0 keeps `Math.max` from returning -Infinity for an empty list. Unknown durations
 * count as 0 too.
 */
const longest = (seconds: (number | undefined)[]): string => shownSeconds(Math.max(0, ...seconds.map((each) => each ?? 0)));

function blocking({ session, blocks, isInRing }: SessionRow): string {
    // A ring has no session at its head, so this sentence names no culprit and leaves out the
    // durations.
    if (isInRing) {
        return `${nameOf(session)} and ${counted(blocks, "other")} are waiting for each other.`;
    }
    const since =
        session.does === "runs"
            ? ` It has been running its statement for ${shownSeconds(session.seconds)}.`
            : session.transactionSeconds === undefined
              ? ""
              : ` It is sleeping, and its transaction has been open for ${shownSeconds(session.transactionSeconds)}.`;
    return `${nameOf(session)} blocks ${counted(blocks, "other")}.${since}`;
}

const busyFor = ({ transactionSeconds, seconds }: ServerSession): string =>
    transactionSeconds === undefined
        ? `it has been running its statement for ${shownSeconds(seconds)}`
        : `its transaction has been open for ${shownSeconds(transactionSeconds)}`;

/** What matters most right now, and a second sentence with the rest. */
export function whatMatters(rows: readonly SessionRow[]): { first: string; more: string } {
    const chains = rows.filter(({ blocks }) => blocks > 0);
    const waiting = rows.filter(({ session }) => session.does === "waits");
    const suspect = rows.find(({ isSuspect }) => isSuspect);
    if (chains[0]) {
        // Two heads that block 3 and 1 sessions give 4 here. The sentence below says that the
        // first head blocks the most without comparing them, so the rows must arrive with the
        // largest blocker first.
        const others = chains.reduce((sum, { blocks }) => sum + blocks, 0);
        return {
            first:
                chains.length === 1
                    ? blocking(chains[0])
                    : `${counted(chains.length, "session")} block ${counted(others, "other")}. ${nameOf(chains[0].session)} blocks the most, ${chains[0].blocks}.`,
            more: `The longest wait is ${longest(waiting.map(({ wait, session }) => wait?.seconds ?? session.seconds))}.`,
        };
    }
    // Reached only if no row blocks another, so the holder can't be named, only suspected.
    if (waiting.length > 0) {
        return {
            first: `${counted(waiting.length, "session")} ${waiting.length === 1 ? "is" : "are"} waiting for a lock.`,
            more: `The server doesn't say who holds it.${suspect ? ` It may be ${nameOf(suspect.session).toLowerCase()}: ${busyFor(suspect.session)}.` : ""}`,
        };
    }
    // No session with `does` set to "waits" is left at this point, because the case above has
    // returned for those.
    const forReplica = rows.filter(({ session }) => session.waitsFor?.startsWith(waitsForReplica));
    if (forReplica.length > 0) {
        return {
            first: `${counted(forReplica.length, "session")} ${forReplica.length === 1 ? "is" : "are"} waiting for a replica.`,
            more: `The server confirms what they changed only when the replica has it. The longest wait is ${longest(forReplica.map(({ session }) => session.seconds))}.`,
        };
    }
    const running = rows.filter(({ session }) => session.does === "runs" && session.stays === undefined);
    // Longest open transaction first. The `!` relies on `hasForgotten` accepting only sessions
    // with a known transaction time.
    const [oldest] = rows
        .filter(({ session }) => hasForgotten(session))
        .toSorted((one, other) => other.session.transactionSeconds! - one.session.transactionSeconds!);
    const forgotten = oldest
        ? ` ${nameOf(oldest.session)} is sleeping in a transaction that has been open for ${shownSeconds(oldest.session.transactionSeconds)}.`
        : "";
    return {
        first: "No session is waiting for another.",
        more:
            running.length === 0
                ? `None is running a statement.${forgotten}`
                : `${counted(running.length, "session")} ${running.length === 1 ? "is" : "are"} running a statement, the longest for ${longest(running.map(({ session }) => session.seconds))}.${forgotten}`,
    };
}
