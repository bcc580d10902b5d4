import type { Taken, TableName } from "../../backend/database-clone/cloneTypes.ts";
import type { ClonePlace } from "../../backend/database-clone/requests.ts";
import type { EngineId } from "../../language/engines.ts";

/** Those whose databases can be cloned. */
export const clonedEngines: ReadonlySet<EngineId> = new Set(["mssql", "pgsql", "mysql", "sqlite"]);

/** Those whose databases can be made from a blueprint, and whose rows can stand in one. */
export const drawnEngines: ReadonlySet<EngineId> = new Set(["pgsql", "mysql", "sqlite"]);

/** Those whose rights a clone can take along. */
export const enginesWithRights: ReadonlySet<EngineId> = new Set(["pgsql", "mysql"]);

/** A clone before it runs. */
export interface CloneState {
    source?: ClonePlace;
    /** The connection to the server that gets the copy; the original's own unless given. */
    server?: string;
    /** The copy's name, or its file's path, if it isn't the proposed one. */
    name?: string;
    /** Tables that don't come with their rows, by `tableKey`. */
    takes: Record<string, Exclude<Taken, "rows">>;
    withRights: boolean;
}

export const tableKey = ({ schema, name }: TableName): string => JSON.stringify([schema, name]);

/** Where all tables stand in one schema its name says nothing. */
export function labelsOf(tables: readonly TableName[]): (table: TableName) => string {
    const hasSchemas = tables.some(({ schema }) => schema !== tables[0]!.schema);
    return ({ schema, name }) => (hasSchemas ? `${schema}.${name}` : name);
}

const textIn = (value: unknown): string | undefined => (typeof value === "string" ? value : undefined);
const objectIn = (value: unknown): Record<string, unknown> =>
    typeof value === "object" && value !== null ? (value as Record<string, unknown>) : {};

export function restoreClone(stored: unknown): CloneState {
    const { source, server, name, takes, withRights } = objectIn(stored);
    const { connection, database } = objectIn(source);
    return {
        ...(typeof connection === "string" && { source: { connection, ...(typeof database === "string" && { database }) } }),
        server: textIn(server),
        name: textIn(name),
        takes: Object.fromEntries(
            Object.entries(objectIn(takes)).filter(
                (entry): entry is [string, Exclude<Taken, "rows">] => entry[1] === "structure" || entry[1] === "nothing",
            ),
        ),
        withRights: withRights === true,
    };
}
