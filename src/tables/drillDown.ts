import type { EngineId } from "../../language/engines.ts";
import { recordEvent } from "../utils/analytics.ts";
import type { Navigation } from "./navigation.ts";
import { exactFilter } from "./tableFilters.ts";

/** A foreign key as the table sees it that it points to. */
export interface InboundForeignKey {
    referencingSchema: string;
    referencingTable: string;
    referencingColumns: string[];
    /** The columns of this table that they name, in the same order. */
    referencedColumns: string[];
    isLoose: boolean;
}

/** By the columns' names. */
type NamedRow = Readonly<Record<string, string | null>>;

/** What keeps of the referencing table the rows that name this one; nothing when its values name nothing. */
export function buildInboundForeignKeyFilters(
    { referencingColumns, referencedColumns }: InboundForeignKey,
    parentRow: NamedRow,
    isLooseRelation: boolean,
): Record<string, string> | undefined {
    const filters = referencingColumns.map((column, at) => {
        // Whoever declares a relation by hand may mean columns of the same name.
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
    /** The row that the user drills from. */
    parentRow: NamedRow;
    /** As people know that row. */
    from: string;
    navigation: Navigation;
    /** The counts of related rows belong to the row that was left. */
    forgetRelated: () => void;
}

/** Goes from a row to the rows of another table that name it. */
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
