import { readsList, type ServerSession, type SessionWait } from "../../backend/session-browser/sessionTypes.ts";
import { groupBy } from "../utils/groupBy.ts";

export interface SessionRow {
    session: ServerSession;
    /** How many sessions are between this one and the head of its chain, including the head. */
    level: number;
    /** What the session is waiting for. If it is waiting for several sessions, the one above it in the tree. */
    wait?: SessionWait;
    /** For the head of a chain, how many sessions are waiting behind it. */
    blocks: number;
    /** Whether the head of the chain is itself waiting for one of the sessions behind it. */
    isInRing?: boolean;
    /** Whether this session may be blocking others, where the server doesn't say who is: no other has been busy for as long. */
    isSuspect?: boolean;
}

/** The order of sessions that neither block others nor wait for one in the list. */
const restOrder = { waits: 0, runs: 1, sleeps: 3, hidden: 4 };

/** A sleeping session whose transaction has been open for longer (s) was probably forgotten. */
const longestRest = 60;

export const hasForgotten = ({ does, transactionSeconds = 0 }: ServerSession): boolean =>
    does === "sleeps" && transactionSeconds >= longestRest;

/** Among sessions in the same state, Pelquin's own come after others. The one that reads the list comes last of all. */
const placeOf = ({ stays, isOurs = false, ...session }: ServerSession): number =>
    stays === readsList ? 5 : (hasForgotten(session) ? 2 : restOrder[session.does]) + (isOurs ? 0.5 : 0);

/** Statements that change a table or need it exclusively. */
const isOfTables = /^\s*(?:alter|create|drop|flush|lock|optimize|rename|repair|truncate)\b/i;

/**
 * The session that most likely has the lock that others are waiting for, if the server doesn't say: one that has been busy for longer than
 * they have been waiting. A transaction that only reads or changes rows can only block statements that change the table itself.
 */
function suspectOf(rows: readonly SessionRow[]): SessionRow | undefined {
    const waiting = rows.filter(({ session }) => session.does === "waits");
    if (waiting.length === 0) {
        return undefined;
    }
    const waited = Math.max(...waiting.map(({ session }) => session.seconds ?? 0));
    const isAny = waiting.some(({ session }) => isOfTables.test(session.statement));
    const since = ({ session: { does, transactionSeconds, seconds } }: SessionRow): number =>
        transactionSeconds ?? (does === "runs" ? (seconds ?? -1) : -1);
    return rows
        .filter(({ session }) => session.does !== "waits" && session.stays === undefined)
        .filter((row) => (isAny || isOfTables.test(row.session.statement)) && since(row) >= waited)
        .toSorted((one, other) => since(other) - since(one))[0];
}

/**
 * Lists each session once, below one that it is waiting for and as close to the head of its chain as possible. Chains come first, starting
 * with those that block the most sessions.
 */
export function blockingRows(sessions: readonly ServerSession[], waits: readonly SessionWait[]): SessionRow[] {
    const byId = new Map(sessions.map((session) => [session.id, session]));
    const known = waits.filter(({ waiting, blocking }) => waiting !== blocking && byId.has(waiting) && byId.has(blocking));
    const waitsBehind = groupBy(known, ({ blocking }) => blocking);
    const waitsOf = groupBy(waits, ({ waiting }) => waiting);
    const placed = new Set<string>();

    function chainFrom(head: string, isInRing: boolean): SessionRow[] {
        placed.add(head);
        const below = new Map<string, SessionWait[]>();
        // Goes through the chain level by level; the list grows during the loop.
        const reached = [head];
        for (const id of reached) {
            const next: SessionWait[] = [];
            for (const wait of waitsBehind.get(id) ?? []) {
                if (!placed.has(wait.waiting)) {
                    placed.add(wait.waiting);
                    reached.push(wait.waiting);
                    next.push(wait);
                }
            }
            below.set(
                id,
                next.toSorted((one, other) => (other.seconds ?? 0) - (one.seconds ?? 0)),
            );
        }
        const rows: SessionRow[] = [];
        const open: { id: string; level: number; wait?: SessionWait }[] = [{ id: head, level: 0, wait: waitsOf.get(head)?.[0] }];
        for (let next = open.pop(); next; next = open.pop()) {
            const { id, level, wait } = next;
            rows.push({ session: byId.get(id)!, level, wait, blocks: 0 });
            open.push(
                ...below
                    .get(id)!
                    .toReversed()
                    .map((wait) => ({ id: wait.waiting, level: level + 1, wait })),
            );
        }
        rows[0] = { ...rows[0]!, blocks: rows.length - 1, ...(isInRing && { isInRing }) };
        return rows;
    }

    const waiting = new Set(known.map((wait) => wait.waiting));
    const heads = [...waitsBehind.keys()].filter((id) => !waiting.has(id));
    const chains = heads.map((id) => chainFrom(id, false));
    // The remaining sessions are waiting for each other in a ring, which has no head.
    for (const id of waitsBehind.keys()) {
        if (!placed.has(id)) {
            chains.push(chainFrom(id, true));
        }
    }
    const rest = sessions
        .filter(({ id }) => !placed.has(id))
        .map((session): SessionRow => ({ session, level: 0, wait: waitsOf.get(session.id)?.[0], blocks: 0 }))
        .toSorted((one, other) => placeOf(one.session) - placeOf(other.session));
    // A session that waits for an unknown one must not look like the culprit.
    const suspect = suspectOf(rest);
    return [
        ...chains.toSorted((one, other) => other.length - one.length).flat(),
        ...(suspect ? [{ ...suspect, isSuspect: true }, ...rest.filter((row) => row !== suspect)] : rest),
    ];
}
