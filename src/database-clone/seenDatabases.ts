import { useEffect } from "react";
import { create } from "zustand";
import type { ClonePlace, SeenDatabase } from "../../backend/database-clone/requests.ts";
import { serverBehind } from "../connections/connectionStore.ts";
import { cloneRequests } from "./cloneRequests.ts";

/** The known contents of the database to copy. */
export interface Seen {
    place?: string;
    database?: SeenDatabase;
    failure?: string;
}

const nothing: Seen = {};
const useSeen = create<{ seen: ReadonlyMap<string, Seen> }>(() => ({ seen: new Map() }));

export const seenIn = (tab: string): Seen => useSeen.getState().seen.get(tab) ?? nothing;

/** After an edit, the connection may lead to another database. */
const keyOf = ({ connection, database }: ClonePlace): string => JSON.stringify([connection, serverBehind(connection), database ?? null]);

/** The known copies of a database's file in the same folder. */
export const copiesOf = (place: ClonePlace): readonly string[] =>
    [...useSeen.getState().seen.values()].find(({ place: other }) => other === keyOf(place))?.database?.copies ?? [];

const put = (tab: string, found: Seen): void => useSeen.setState(({ seen }) => ({ seen: new Map(seen).set(tab, found) }));

const looking = new Map<string, { cancel(): void }>();

/** Reads the tables of a database, unless the tab already has them. */
export async function lookAt(tab: string, place: ClonePlace, isAnew = false): Promise<void> {
    const key = keyOf(place);
    if (seenIn(tab).place === key && !isAnew) {
        return;
    }
    looking.get(tab)?.cancel();
    put(tab, { place: key });
    const look = cloneRequests.look(place);
    looking.set(tab, look);
    const found = await look.then(
        (database): Seen => ({ place: key, database }),
        (error: Error): Seen => ({ place: key, failure: error.message }),
    );
    if (looking.get(tab) === look) {
        looking.delete(tab);
        put(tab, found);
    }
}

/** Reads the tables of a tab's database, and reads them again when its connection leads elsewhere. */
export function useSeenDatabase(tab: string, place: ClonePlace | undefined): Seen {
    const key = place && keyOf(place);
    const seen = useSeen((state) => state.seen.get(tab));
    useEffect(() => {
        if (place) {
            void lookAt(tab, place);
        }
        // oxlint-disable-next-line react-hooks/exhaustive-deps -- the place counts, not the value that holds it
    }, [tab, key]);
    return seen?.place === key ? (seen ?? nothing) : nothing;
}

export function forgetSeen(tab: string): void {
    looking.get(tab)?.cancel();
    looking.delete(tab);
    useSeen.setState(({ seen }) => ({ seen: new Map([...seen].filter(([other]) => other !== tab)) }));
}
