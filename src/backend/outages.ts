import type { Failure } from "../../desktop/requests.ts";

/** The shortest and the longest time until a silent server is asked again (ms). */
const [soonest, latest] = [5000, 30_000];

/** How long a page about a server has been without an answer, and when it asks again by itself; both in milliseconds since 1970. */
export interface Outage {
    since: number;
    nextTry?: number;
}

/**
 * What a failed reading means for the next one. A server that is away or starts anew comes back, but one that refuses a login
 * is asked again by the user only, since it may lock out whoever keeps trying.
 */
export function outageAfter(error: unknown, before: Outage | undefined): Outage {
    const { kind, code, category } = error as Failure;
    const now = Date.now();
    const since = before?.since ?? now;
    const isAway = category === "name" || category === "port" || category === "busy" || code === "57P03";
    // Once a session is open, its failures are no refusals of the login.
    const wasOpen = kind === "StatementError" || (code === undefined && category === undefined);
    return { since, ...((isAway || wasOpen) && { nextTry: now + Math.min(latest, Math.max(soonest, now - since)) }) };
}

/** Whether it is time to ask again by itself. */
export const isTryDue = ({ nextTry }: Outage): boolean => nextTry !== undefined && Date.now() >= nextTry;
