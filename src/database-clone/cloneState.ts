import type { Taken, TableName } from "../../backend/database-clone/cloneTypes.ts";
import type { ClonePlace } from "../../backend/database-clone/requests.ts";
import type { EngineId } from "../../language/engines.ts";

/** Engines whose databases can be cloned. */
export const clonedEngines: ReadonlySet<EngineId> = new Set(["mssql", "pgsql", "mysql", "sqlite"]);

/** Engines that support blueprints with rows, and databases created from them. */
export const drawnEngines: ReadonlySet<EngineId> = new Set(["pgsql", "mysql", "sqlite"]);

/** Engines whose rights can be included in a clone. */
export const enginesWithRights: ReadonlySet<EngineId> = new Set(["pgsql", "mysql"]);

/** The choices for a clone that hasn't started. */
export interface CloneState {
    source?: ClonePlace;
    /** The connection to the server of the copy. If undefined, the original's server. */
    server?: string;
    /** The copy's name or the path of its file, if it isn't the suggested one. */
    name?: string;
    /** Tables that are copied without their rows or left out, by `tableKey`. */
    takes: Record<string, Exclude<Taken, "rows">>;
    withRights: boolean;
}

export const tableKey = ({ schema, name }: TableName): string => JSON.stringify([schema, name]);

/** If all tables are in the same schema, its name isn't shown. */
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
