import { readsList, type ServerSession, type SessionWait } from "../../backend/session-browser/sessionTypes.ts";
import { groupBy } from "../utils/groupBy.ts";

export interface SessionRow {
    session: ServerSession;
    /** How many sessions stand between it and the head of its chain, it counted. */
    level: number;
    /** What it waits for: of several sessions the one that it stands below. */
    wait?: SessionWait;
    /** Of a head: how many wait behind it. */
    blocks: number;
    /** Whether it stands as a head although it waits itself, for one of those behind it. */
    isInRing?: boolean;
    /** Whether it may hold up those whose holder the server doesn't tell: nobody else has been at work for as long. */
    isSuspect?: boolean;
}

/** Those that run stand before those that sleep. */
const restOrder = { waits: 0, runs: 1, sleeps: 3, hidden: 4 };

/** A sleeping session with a transaction that has been open for longer (s) was probably left so by mistake. */
const longestRest = 60;

export const hasForgotten = ({ does, transactionSeconds = 0 }: ServerSession): boolean =>
    does === "sleeps" && transactionSeconds >= longestRest;

/** Of sessions that do the same, Pelquin's own come after others. The one that reads the list comes last of all. */
const placeOf = ({ stays, isOurs = false, ...session }: ServerSession): number =>
    stays === readsList ? 5 : (hasForgotten(session) ? 2 : restOrder[session.does]) + (isOurs ? 0.5 : 0);

/** What changes a table or has it for itself. */
const isOfTables = /^\s*(?:alter|create|drop|flush|lock|optimize|rename|repair|truncate)\b/i;

/**
 * The session that most likely has the lock that others wait for, where the server doesn't tell: it has been at work for longer than they wait.
 * A transaction that only reads or changes rows is in nobody's way but those who change the table itself.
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
 * All sessions, each once and below the one that it waits for, as near to the head of its chain as it can. Chains come first,
 * those that hold up the most sessions before all others.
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
        // Level by level; the list grows while it is walked.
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
    // Who is left waits in a ring, which has no head.
    for (const id of waitsBehind.keys()) {
        if (!placed.has(id)) {
            chains.push(chainFrom(id, true));
        }
    }
    const rest = sessions
        .filter(({ id }) => !placed.has(id))
        .map((session): SessionRow => ({ session, level: 0, wait: waitsOf.get(session.id)?.[0], blocks: 0 }))
        .toSorted((one, other) => placeOf(one.session) - placeOf(other.session));
    // Whoever waits for nobody knows whom must not be taken for the culprit.
    const suspect = suspectOf(rest);
    return [
        ...chains.toSorted((one, other) => other.length - one.length).flat(),
        ...(suspect ? [{ ...suspect, isSuspect: true }, ...rest.filter((row) => row !== suspect)] : rest),
    ];
}
