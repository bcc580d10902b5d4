/*
 * Works out from the choices for a clone what is taken of each table, what the copy is called and
 * what still prevents the start. The functions change nothing: they read the stores of
 * connections, database lists and seen copies at the moment of the call, so a suggested name can
 * differ once more has been read. `whyNotClone` brings the others together, and undefined from it
 * means that the clone can start.
 */
import type { Taken } from "../../backend/database-clone/cloneTypes.ts";
import type { SeenTable } from "../../backend/database-clone/requests.ts";
import { engines } from "../../language/engines.ts";
import { connectionOf, useConnectionStore } from "../connections/connectionStore.ts";
import { useMetaInfoStore } from "../metaInfo/metaInfoStore.ts";
import { copiesOf } from "./seenDatabases.ts";
import { clonedEngines, labelsOf, tableKey, type CloneState } from "./cloneState.ts";

type Takes = Pick<CloneState, "takes">;

/**
 * `takes` holds only the exceptions, so a table without an entry is copied with its rows.
 */
export const takeOf = ({ takes }: Takes, table: Pick<SeenTable, "schema" | "name">): Taken => takes[tableKey(table)] ?? "rows";

/** "/data/shop.db" becomes "/data/shop copy.db", then "/data/shop copy 2.db". */
const fileCopy = (path: string, number: number): string => path.replace(/(\.[^./\\]*)?$/, number === 1 ? " copy$1" : ` copy ${number}$1`);

/**
 * Counts up from 1 until a name isn't taken. `nameOf` has to give another name for each number, or
 * the loop might not end. Names are compared exactly, including their case.
 */
function firstFree(nameOf: (number: number) => string, taken: readonly (string | undefined)[]): string {
    for (let number = 1; ; number++) {
        const name = nameOf(number);
        if (!taken.includes(name)) {
            return name;
        }
    }
}

/** The known names of the server's databases. */
const namesOn = (server: string | undefined): readonly string[] => {
    const list = server === undefined ? undefined : useMetaInfoStore.getState().lists.get(server);
    // While the list isn't known as an array, no name counts as taken.
    return Array.isArray(list) ? (list as readonly string[]) : [];
};

export const serverOf = ({ server, source }: CloneState): string | undefined => server ?? source?.connection;

/** The name of the copy: the user's choice, or one based on the original. */
export function copyName(state: CloneState): string {
    const { source, name } = state;
    const connection = connectionOf(source?.connection);
    // Only undefined asks for a suggestion. A name that the user has emptied stays empty, and
    // `whyNotClone` then reports it.
    if (name !== undefined || !connection) {
        return name ?? "";
    }
    if (connection.engine === "sqlite") {
        const files = useConnectionStore.getState().connections.map(({ file }) => file);
        // Files of saved connections count as taken too, because `copiesOf` is empty until the
        // database has been looked at.
        return firstFree((number) => fileCopy(connection.file ?? "", number), [...files, ...copiesOf(source!)]);
    }
    const own = `${source!.database ?? connection.database ?? connection.user ?? "database"}_copy`;
    // The names come from the server of the copy, which may not be the original's. If "shop_copy"
    // exists there, "shop" becomes "shop_copy2".
    return firstFree((number) => (number === 1 ? own : `${own}${number}`), namesOn(serverOf(state)));
}

/** A table whose rows would refer to rows that the copy doesn't contain. */
export interface Orphans {
    table: SeenTable;
    target: SeenTable;
}

export function findOrphans(state: Takes, tables: readonly SeenTable[]): Orphans | undefined {
    // Only tables copied without rows are targets here. References to a table that is left out
    // entirely aren't reported.
    const empty = new Map(tables.filter((table) => takeOf(state, table) === "structure").map((table) => [tableKey(table), table]));
    if (empty.size === 0) {
        return undefined;
    }
    for (const table of tables) {
        const target = table.refersTo.map((other) => empty.get(tableKey(other))).find((other) => other !== undefined);
        // An unknown number of rows is treated as if there were some; only a known 0 lets the
        // table pass. With 2 rows in orders and customer reduced to its structure, the result is
        // orders with customer as its target.
        if (target && takeOf(state, table) === "rows" && table.rows !== 0) {
            return { table, target };
        }
    }
    return undefined;
}

export function orphansText({ table, target }: Orphans, tables: readonly SeenTable[]): string {
    const labelOf = labelsOf(tables);
    return `${labelOf(table)} refers to rows of ${labelOf(target)}, which stays empty`;
}

/** Why a clone can't start, as the text for its button. */
export function whyNotClone(state: CloneState, tables: readonly SeenTable[] | undefined): string | undefined {
    const source = connectionOf(state.source?.connection);
    const server = connectionOf(serverOf(state));
    const name = copyName(state).trim();
    if (!source || !server) {
        return "Choose a database first";
    }
    if (!clonedEngines.has(source.engine)) {
        return `Databases of ${engines[source.engine].name} can't be cloned`;
    }
    // An empty list passes, unlike a missing one.
    if (!tables) {
        return "Its tables aren't known yet";
    }
    // A copy of a SQLite database is a file of its own, so a read-only connection doesn't stand in
    // its way.
    if (server.readOnly && source.engine !== "sqlite") {
        return `${server.name} is a read-only connection`;
    }
    if (name === "") {
        return "The copy needs a name";
    }
    if (source.engine !== "sqlite" && namesOn(server.id).includes(name)) {
        return `A database named ${name} already exists`;
    }
    const orphans = findOrphans(state, tables);
    return orphans && orphansText(orphans, tables);
}
