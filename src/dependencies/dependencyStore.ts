/*
 * Keeps the latest dependency graph of each connection and database in one store that all callers
 * of the hook share. The hook follows the database's structure and asks for a graph when the
 * structure has a new stamp. The stamp is stored before the request starts, so a second caller
 * with the same stamp finds it and doesn't ask again.
 */
import { useEffect } from "react";
import { create } from "zustand";
import type { DependencyGraph } from "../../backend/dependencies/dependencyTypes.ts";
import { DEPENDENCY_CHANNELS, type DependencyRequests } from "../../backend/dependencies/requests.ts";
import { backend } from "../backend/index.ts";
import { onRedirected } from "../connections/connectionStore.ts";
import { databaseOf, followDatabase, useMetaInfoStore } from "../metaInfo/metaInfoStore.ts";

const requests = backend.client<DependencyRequests>(DEPENDENCY_CHANNELS);

interface Read {
    /** The stamp of the structure that the graph was built from. */
    stamp: number;
    graph?: DependencyGraph;
    failure?: string;
}

const useGraphs = create<{ graphs: ReadonlyMap<string, Read> }>(() => ({ graphs: new Map() }));

const put = (key: string, read: Read): void => useGraphs.setState(({ graphs }) => ({ graphs: new Map(graphs).set(key, read) }));

async function read(key: string, connection: string, database: string | undefined, stamp: number): Promise<void> {
    const before = useGraphs.getState().graphs.get(key);
    if (before?.stamp === stamp) {
        return;
    }
    // The old graph stays visible until the new one has loaded.
    put(key, { stamp, graph: before?.graph });
    // An answer counts only while its stamp is still the stored one. If the read for stamp 5 ends
    // after the one for stamp 6 has begun, its graph or error is dropped.
    const isNewest = (): boolean => useGraphs.getState().graphs.get(key)?.stamp === stamp;
    try {
        const graph = await requests.read(connection, database);
        if (isNewest()) {
            put(key, { stamp, graph });
        }
    } catch (error) {
        if (isNewest()) {
            put(key, { stamp, failure: (error as Error).message });
        }
    }
}

// Forgets the graphs of all databases of this connection. The key is a JSON list with the
// connection first. Reads still on their way find no entry and are dropped too.
onRedirected((connection) =>
    useGraphs.setState(({ graphs }) => ({
        graphs: new Map([...graphs].filter(([key]) => (JSON.parse(key) as string[])[0] !== connection)),
    })),
);

interface Dependencies extends Pick<Read, "graph" | "failure"> {
    /** Why the structure couldn't be refreshed. The graph is older then. */
    outdated?: string;
}

/** The dependencies in a database, based on its latest known structure. All values are undefined during the first read. */
export function useDependencies(connection: string, database: string | undefined): Dependencies {
    const key = JSON.stringify([connection, database]);
    const { provenance, failure } = useMetaInfoStore(() => databaseOf(connection, database));
    const known = useGraphs(({ graphs }) => graphs.get(key));
    // A structure with the source "names" gives no stamp, so no graph is requested for it.
    const stamp = provenance && provenance.source !== "names" ? provenance.stamp : undefined;
    useEffect(() => followDatabase(connection, database, true), [connection, database]);
    useEffect(() => {
        if (stamp !== undefined) {
            void read(key, connection, database, stamp);
        }
    }, [key, connection, database, stamp]);
    // With an entry in the store, a failure of the structure only marks it as outdated. Without
    // one, it is the failure itself, unless a stamp is known and the graph is about to be read.
    return known ? { ...known, outdated: failure?.message } : { failure: stamp === undefined ? failure?.message : undefined };
}
