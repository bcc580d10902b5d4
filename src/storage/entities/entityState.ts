import type { EntityType } from "../../../backend/azure-storage/tables/entityValues.ts";

export interface EntityState {
    /** The id of the saved account. */
    account: string;
    table: string;
    /** What stands above the columns, which are known only while entities have them. */
    filters: { name: string; type: EntityType; typed: string }[];
    /** A condition in the service's own words. */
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
