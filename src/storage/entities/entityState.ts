import type { EntityType } from "../../../backend/azure-storage/tables/entityValues.ts";

export interface EntityState {
    /** The id of the saved account. */
    account: string;
    table: string;
    /** The text typed above the columns. The types are stored as well, since columns only exist while entities have them. */
    filters: { name: string; type: EntityType; typed: string }[];
    /** A condition in the service's syntax. */
    where: string;
}

export function restoreEntityState(stored: unknown): EntityState {
    const { account, table, filters, where } = (stored ?? {}) as Partial<Record<keyof EntityState, unknown>>;
    if (typeof account !== "string" || typeof table !== "string") {
        throw new Error("it doesn't say which table it shows.");
    }
    return {
        account,
        table,
        filters: Array.isArray(filters) ? (filters as EntityState["filters"]) : [],
        where: typeof where === "string" ? where : "",
    };
}
