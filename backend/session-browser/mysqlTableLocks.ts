// Finds out who waits for whom for a table in MySQL and MariaDB. The servers only list who has or wants which lock.
import { wordsIn } from "../../language/reader/index.ts";
import { firstWord } from "../query-engine-adapters/firstWord.ts";
import type { SessionWait } from "./sessionTypes.ts";

export interface TableLock {
    /** The session's number. */
    session: string;
    /** TABLE, SCHEMA, GLOBAL, BACKUP, "USER LEVEL LOCK" and others. */
    kind: string;
    /** "test.stock"; empty for locks on everything. */
    object: string;
    mode: string;
    isWaiting: boolean;
    /** How long (s) the session has been in its current state. */
    seconds?: number;
    /** Whether the lock was taken with LOCK TABLES. */
    isByHand: boolean;
}

const modes = (names: string): ReadonlySet<string> => new Set(names.split(" "));

/** For each lock, the locks of other sessions that it has to wait for. */
const waitsForHeld: Record<string, ReadonlySet<string>> = {
    INTENTION_EXCLUSIVE: modes("SHARED EXCLUSIVE"),
    SHARED: modes("INTENTION_EXCLUSIVE EXCLUSIVE"),
    SHARED_HIGH_PRIO: modes("EXCLUSIVE"),
    SHARED_READ: modes("SHARED_NO_READ_WRITE EXCLUSIVE"),
    SHARED_WRITE: modes("SHARED_READ_ONLY SHARED_NO_WRITE SHARED_NO_READ_WRITE EXCLUSIVE"),
    SHARED_WRITE_LOW_PRIO: modes("SHARED_READ_ONLY SHARED_NO_WRITE SHARED_NO_READ_WRITE EXCLUSIVE"),
    SHARED_UPGRADABLE: modes("SHARED_UPGRADABLE SHARED_NO_WRITE SHARED_NO_READ_WRITE EXCLUSIVE"),
    SHARED_READ_ONLY: modes("SHARED_WRITE SHARED_WRITE_LOW_PRIO SHARED_NO_READ_WRITE EXCLUSIVE"),
    SHARED_NO_WRITE: modes("SHARED_WRITE SHARED_WRITE_LOW_PRIO SHARED_UPGRADABLE SHARED_NO_WRITE SHARED_NO_READ_WRITE EXCLUSIVE"),
    SHARED_NO_READ_WRITE: modes(
        "SHARED_READ SHARED_WRITE SHARED_WRITE_LOW_PRIO SHARED_UPGRADABLE SHARED_READ_ONLY SHARED_NO_WRITE SHARED_NO_READ_WRITE EXCLUSIVE",
    ),
};

/** Requests for these locks go first, even before others that could be granted immediately. */
const goesFirst = modes("SHARED_NO_WRITE SHARED_NO_READ_WRITE EXCLUSIVE");

/** A backup blocks changes, and changes block a backup. Changes don't block each other. */
const ofBackup = /^BACKUP_(?:START|FLUSH|WAIT_|FTWRL)/;

const isInTheWay = (wanted: TableLock, held: TableLock): boolean =>
    wanted.kind === "BACKUP"
        ? ofBackup.test(wanted.mode) || ofBackup.test(held.mode)
        : wanted.mode === "EXCLUSIVE" || (waitsForHeld[wanted.mode]?.has(held.mode) ?? false);

export const tableLockWords = ({ kind, object }: Pick<TableLock, "kind" | "object">): string =>
    kind === "TABLE"
        ? `table ${object}`
        : kind === "USER LEVEL LOCK"
          ? `the lock ${object} of GET_LOCK`
          : object === ""
            ? "the lock on all tables"
            : `${kind.toLowerCase()} ${object}`;

/** Turns all locks on objects that someone is waiting for into pairs of a waiting session and the one that blocks it. */
export function waitsForTables(locks: readonly TableLock[]): SessionWait[] {
    const byObject = new Map<string, TableLock[]>();
    for (const lock of locks) {
        const key = `${lock.kind} ${lock.object}`;
        const own = byObject.get(key) ?? [];
        own.push(lock);
        byObject.set(key, own);
    }
    const waits = new Map<string, SessionWait>();
    for (const own of byObject.values()) {
        const held = own.filter(({ isWaiting }) => !isWaiting);
        const first = own.filter(({ isWaiting, mode }) => isWaiting && goesFirst.has(mode));
        const byHand = held.filter(({ isByHand }) => isByHand);
        for (const wanted of own.filter(({ isWaiting }) => isWaiting)) {
            const isOther = ({ session }: TableLock): boolean => session !== wanted.session;
            const steps = [
                held.filter((other) => isOther(other) && isInTheWay(wanted, other)),
                wanted.mode === "EXCLUSIVE" ? [] : first.filter(isOther),
                // MariaDB reports some modes as weaker ones, such as that of LOCK TABLES ... READ.
                byHand.filter(isOther),
                held.filter(isOther),
            ];
            for (const { session } of steps.find((found) => found.length > 0) ?? []) {
                waits.set(`${wanted.session} ${session}`, {
                    waiting: wanted.session,
                    blocking: session,
                    object: tableLockWords(wanted),
                    ...(wanted.seconds !== undefined && { seconds: wanted.seconds }),
                });
            }
        }
    }
    return [...waits.values()];
}

/** A lock that a session has, as MariaDB lists it without the performance schema once METADATA_LOCK_INFO is installed. */
export function heldLock(row: Record<"session" | "mode" | "kind" | "schema" | "object", string>): TableLock {
    const kinds: [RegExp, string][] = [
        [/^table/i, "TABLE"],
        [/^user/i, "USER LEVEL LOCK"],
        [/^backup|^global/i, "BACKUP"],
    ];
    return {
        session: row.session,
        kind: kinds.find(([pattern]) => pattern.test(row.kind))?.[1] ?? row.kind.toUpperCase(),
        object: [row.schema, row.object].filter(Boolean).join("."),
        mode: row.mode.replace(/^MDL_/, ""),
        isWaiting: false,
        isByHand: false,
    };
}

const changesTables = /^(?:alter|create|drop|truncate|rename|optimize|repair|lock)$/;
const changesRows = /^(?:insert|update|delete|replace|load|call)$/;

/** The locks that a session is waiting for, worked out from its state and its statement. */
export function wantedLocks(
    { id, state, statement, seconds }: { id: string; state: string; statement: string; seconds?: number },
    held: readonly TableLock[],
): TableLock[] {
    const want = (kind: string, object: string, mode: string): TableLock => ({
        session: id,
        kind,
        object,
        mode,
        isWaiting: true,
        isByHand: false,
        ...(seconds !== undefined && { seconds }),
    });
    const word = firstWord(statement);
    if (/backup lock|global read lock/i.test(state)) {
        return [want("BACKUP", "", /^(?:flush|backup)$/.test(word) ? "BACKUP_FTWRL1" : "BACKUP_DML")];
    }
    const kind = /^user lock/i.test(state) ? "USER LEVEL LOCK" : "TABLE";
    const mode = kind !== "TABLE" || changesTables.test(word) ? "EXCLUSIVE" : changesRows.test(word) ? "SHARED_WRITE" : "SHARED_READ";
    const names = new Set(wordsIn(statement, "mysql").map(({ content }) => content));
    const objects = new Set(held.filter((lock) => lock.kind === kind).map(({ object }) => object));
    return [...objects]
        .filter((object) => names.has(object.slice(object.indexOf(".") + 1).toUpperCase()))
        .map((object) => want(kind, object, mode));
}
