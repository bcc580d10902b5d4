// The latest list of sessions of each server. A list is only read while it is visible, and never twice at the same time.
import { useEffect, useRef, useState } from "react";
import { create } from "zustand";
import { SESSION_BROWSER_CHANNELS, type BrowsedServer, type SessionBrowserRequests } from "../../backend/session-browser/requests.ts";
import type { ServerSession, SessionDetails, SessionList } from "../../backend/session-browser/sessionTypes.ts";
import { backend } from "../backend/index.ts";
import { isTryDue, outageAfter, type Outage } from "../backend/outages.ts";
import { onRedirected, serverBehind } from "../connections/connectionStore.ts";
import { choicePause } from "../pieces/rowByKey.ts";

export const sessionBrowser = backend.client<SessionBrowserRequests>(SESSION_BROWSER_CHANNELS);

interface Reading {
    /** Stays when a later reading fails. */
    list?: SessionList;
    failure?: string;
    /** Since the first failed reading in a row. */
    outage?: Outage;
    isReading: boolean;
    /** When the last reading ended, in milliseconds since 1970. */
    at: number;
}

/** The pause (ms) between two readings. */
export const pace = 5000;
/** How often (ms) to check whether a reading is due. */
const beat = 500;

const useLists = create<{ lists: ReadonlyMap<string, Reading> }>(() => ({ lists: new Map() }));

export const serverKey = ({ connection, database }: BrowsedServer): string => JSON.stringify([connection, database]);
export const serverOf = ({ connection, database }: BrowsedServer): BrowsedServer => ({
    connection,
    ...(database !== undefined && { database }),
});
const unread: Reading = { isReading: false, at: 0 };
const readingOf = (server: BrowsedServer): Reading => useLists.getState().lists.get(serverKey(server)) ?? unread;
const put = (server: BrowsedServer, reading: Reading): void =>
    useLists.setState(({ lists }) => ({ lists: new Map(lists).set(serverKey(server), reading) }));

export const useSessionList = (server: BrowsedServer): Reading => useLists(({ lists }) => lists.get(serverKey(server)) ?? unread);

/** Servers whose list was requested again while it was being read, with `isAsked`. The answer may be out of date by then. */
const askedMeanwhile = new Map<string, boolean>();

/** `isAsked` is true if the user requested it. */
export async function readSessions(server: BrowsedServer, isAsked: boolean): Promise<void> {
    const { list, failure, outage, isReading, at } = readingOf(server);
    const key = serverKey(server);
    if (isReading) {
        askedMeanwhile.set(key, isAsked || askedMeanwhile.get(key) === true);
        return;
    }
    const place = serverBehind(server.connection);
    put(server, { list, failure, outage, isReading: true, at });
    let next: Partial<Reading>;
    try {
        // A missing right may have been granted in the meantime, which only takes effect in a new session.
        next = { list: await sessionBrowser.read(serverOf(server), isAsked && (failure !== undefined || list?.lacks !== undefined)) };
    } catch (error) {
        next = { list, failure: (error as Error).message, outage: outageAfter(error, outage) };
    }
    // The connection may have been edited to lead elsewhere before the answer came.
    if (serverBehind(server.connection) === place) {
        put(server, { ...next, isReading: false, at: Date.now() });
    }
    const again = askedMeanwhile.get(key);
    if (again !== undefined) {
        askedMeanwhile.delete(key);
        await readSessions(server, again);
    }
}

onRedirected((connection) =>
    useLists.setState(({ lists }) => ({
        lists: new Map([...lists].filter(([key]) => (JSON.parse(key) as string[])[0] !== connection)),
    })),
);

/** Reads the list while the component is shown: immediately if there is none yet, then regularly if `isAutomatic` is true. */
export function useSessionsRead(server: BrowsedServer, isAutomatic: boolean, isThere: boolean): void {
    const { connection, database } = server;
    useEffect(() => {
        const look = (): void => {
            const { list, outage, isReading, at } = readingOf({ connection, database });
            const isDue = outage ? isAutomatic && isTryDue(outage) : list ? isAutomatic && Date.now() - at >= pace : true;
            if (isDue && !isReading && document.visibilityState === "visible") {
                void readSessions({ connection, database }, false);
            }
        };
        if (!isThere) {
            return undefined;
        }
        look();
        const timer = setInterval(look, beat);
        return () => clearInterval(timer);
    }, [connection, database, isAutomatic, isThere]);
}

interface KnownDetails {
    details?: SessionDetails;
    failure?: string;
}

/** Reads a session's details again with each new list. `at` is when the list was read. */
export function useDetails(server: BrowsedServer, { id, started }: ServerSession, at: number): KnownDetails {
    const { connection, database } = server;
    const key = JSON.stringify([connection, database, id, started, serverBehind(connection)]);
    const [known, setKnown] = useState<KnownDetails & { key: string }>();
    const asked = useRef<string>(undefined);
    useEffect(() => {
        const read = async (): Promise<void> => {
            if (asked.current === key) {
                return;
            }
            asked.current = key;
            let answer: KnownDetails;
            try {
                answer = { details: await sessionBrowser.details(serverOf({ connection, database }), { id, started }) };
            } catch (error) {
                answer = { failure: (error as Error).message };
            }
            if (asked.current === key) {
                asked.current = undefined;
                setKnown({ ...answer, key });
            }
        };
        const timer = setTimeout(() => void read(), choicePause);
        return () => clearTimeout(timer);
    }, [key, connection, database, id, started, at]);
    return known?.key === key ? known : {};
}
