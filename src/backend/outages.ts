import type { Failure } from "../../desktop/requests.ts";

/** The shortest and the longest time between attempts to reach a server that doesn't answer (ms). */
const [soonest, latest] = [5000, 30_000];

/** Since when a page has had no answer from its server, and when it will try again automatically; both in milliseconds since 1970. */
export interface Outage {
    since: number;
    nextTry?: number;
}

/**
 * Decides what happens after a failed request. If the server is unreachable or restarting, the page tries again automatically. If it
 * refused the login, only the user can try again, since repeated attempts may lock the account.
 */
export function outageAfter(error: unknown, before: Outage | undefined): Outage {
    const { kind, code, category } = error as Failure;
    const now = Date.now();
    const since = before?.since ?? now;
    const isAway = category === "name" || category === "port" || category === "busy" || code === "57P03";
    // Errors in an open session don't mean that the login was refused.
    const wasOpen = kind === "StatementError" || (code === undefined && category === undefined);
    return { since, ...((isAway || wasOpen) && { nextTry: now + Math.min(latest, Math.max(soonest, now - since)) }) };
}

/** Whether it is time for the next automatic attempt. */
export const isTryDue = ({ nextTry }: Outage): boolean => nextTry !== undefined && Date.now() >= nextTry;
