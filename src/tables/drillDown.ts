import type { EngineId } from "../../language/engines.ts";
import { recordEvent } from "../utils/analytics.ts";
import type { Navigation } from "./navigation.ts";
import { exactFilter } from "./tableFilters.ts";

/** A foreign key, seen from the table that it refers to. */
export interface InboundForeignKey {
    referencingSchema: string;
    referencingTable: string;
    referencingColumns: string[];
    /** The columns of this table that the foreign key refers to, in the same order. */
    referencedColumns: string[];
    isLoose: boolean;
}

/** Values by column name. */
type NamedRow = Readonly<Record<string, string | null>>;

/** Returns the filters for the rows that refer to this one, or undefined if no row can refer to it. */
export function buildInboundForeignKeyFilters(
    { referencingColumns, referencedColumns }: InboundForeignKey,
    parentRow: NamedRow,
    isLooseRelation: boolean,
): Record<string, string> | undefined {
    const filters = referencingColumns.map((column, at) => {
        // In relations declared by the user, a missing referenced column means one of the same name.
        const value = parentRow[referencedColumns[at] ?? (isLooseRelation ? column : "")] ?? null;
        return value === null ? undefined : ([column, exactFilter(value)] as const);
    });
    const known = filters.filter((filter) => filter !== undefined);
    return known.length > 0 && known.length === filters.length ? Object.fromEntries(known) : undefined;
}

interface DrillDown {
    engine: EngineId;
    schema: string;
    table: string;
    /** The row from which the user follows the reference. */
    parentRow: NamedRow;
    /** A label for that row. */
    from: string;
    navigation: Navigation;
    /** Clears the counts of related rows, which belong to the previous row. */
    forgetRelated: () => void;
}

/** Goes from a row to the rows of another table that refer to it. */
export function createDrillDown({ engine, schema, table, parentRow, from, navigation, forgetRelated }: DrillDown): {
    onDrillInboundFk: (foreignKey: InboundForeignKey, isLooseRelation: boolean) => void;
} {
    return {
        onDrillInboundFk(foreignKey, isLooseRelation) {
            const filters = buildInboundForeignKeyFilters(foreignKey, parentRow, isLooseRelation);
            const treeWasEmpty = navigation.isEmpty();
            navigation.ensureRoot(schema, table);
            const [reverseFkColumn] = foreignKey.referencingColumns;
            navigation.pushTable({
                schema: foreignKey.referencingSchema,
                name: foreignKey.referencingTable,
                from,
                ...(filters && { filters }),
                ...(reverseFkColumn !== undefined && { reverseFkColumn }),
            });
            forgetRelated();
            recordEvent("feature:fk_nav_drilldown", {
                engine,
                source: "related-section-open",
                targetKind: "table",
                direction: "reverse",
                treeWasEmpty,
                viaLooseFk: foreignKey.isLoose,
                joinCollapsed: false,
            });
        },
    };
}
