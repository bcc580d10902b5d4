/*
 * Shows for the active row how many rows of other tables refer to it, and opens those rows on a
 * click. When the active row or the model's edition changes, the counts are requested after a
 * short delay and arrive relation by relation. They are stored with the key of their row, so that
 * counts of one row are never shown for another. A click first fetches the full values of the row
 * and then leads to the other table through createDrillDown.
 */
import { useEffect, useState, type ReactNode } from "react";
import { MOST_COUNTED } from "../../backend/table-explorer/requests.ts";
import type { EngineId } from "../../language/engines.ts";
import { useGrid } from "../grid/useGrid.ts";
import { buildInboundForeignKeyFilters, createDrillDown, type InboundForeignKey } from "./drillDown.ts";
import { navigationOf } from "./navigation.ts";
import { activeRow, rowLabel, wholeValues } from "./references.ts";
import type { TableModel } from "./tableModel.ts";
import { tableRequests } from "./tableRequests.ts";

/** The counts are requested after this delay (ms), so that moving quickly through the rows sends no queries. */
const patience = 200;

interface Related {
    /** The row that the counts belong to. */
    of: string;
    /** By the relation's index; undefined if counting took too long. */
    counts: ReadonlyMap<number, number | undefined>;
}

const shownCount = (rows: number): string =>
    rows > MOST_COUNTED ? `more than ${MOST_COUNTED.toLocaleString("en")}` : rows.toLocaleString("en");

/** Lists the rows of other tables that refer to the active one, with links to them. */
export function RelatedRows({ tab, engine, model }: { tab: string; engine: EngineId; model: TableModel }): ReactNode {
    useGrid(model);
    const [related, setRelated] = useState<Related>();
    const row = activeRow(model);
    // After a refresh, other rows may refer to the same row.
    const key = row && JSON.stringify([model.edition, ...row]);
    // The key is a string, so React compares the row by its content and not by its array. Edition
    // 3 with the row "7", NULL gives [3,"7",null], and an equal row in a later render sends no new
    // request.
    useEffect(() => {
        if (key === undefined) {
            return undefined;
        }
        // Skips the edition, which is there to make the key change. Reading the values back from
        // the key spares the effect a dependency on the row array.
        const [, ...values] = JSON.parse(key) as (string | null)[];
        let stop = (): void => {};
        const timer = setTimeout(() => {
            let counts: Related["counts"] = new Map();
            const counting = tableRequests.related(tab, model.place, values).onPart(({ relation, rows }) => {
                // A new Map is made for each part, because the previous one has already been given
                // to React as state.
                counts = new Map(counts).set(relation, rows);
                setRelated({ of: key, counts });
            });
            // A failed count is no reason to disturb the user. The links stay usable without
            // numbers.
            counting.catch(() => {});
            stop = () => counting.cancel();
        }, patience);
        return () => {
            clearTimeout(timer);
            stop();
        };
    }, [tab, model, key]);
    const { referencedBy, columns } = model.shape;
    if (!row) {
        return <div className="related" />;
    }
    const from = rowLabel(model, row);
    // Values by column name, in the form that the filter builder takes. They may be truncated,
    // which is enough to find a NULL but not to open the related rows.
    const valuesNow = Object.fromEntries(columns.map(({ name }, column) => [name, row[column]!]));
    const drill = async (foreignKey: InboundForeignKey): Promise<void> => {
        // A truncated value wouldn't match anything.
        const parentRow = await wholeValues(model, [...foreignKey.referencedColumns, ...foreignKey.referencingColumns]);
        // Without the whole values nothing is opened.
        if (parentRow) {
            createDrillDown({
                engine,
                schema: model.place.schema,
                table: model.place.name,
                parentRow,
                from,
                navigation: navigationOf(tab),
                forgetRelated: () => setRelated(undefined),
            }).onDrillInboundFk(foreignKey, foreignKey.isLoose);
        }
    };
    // After a move to another row the old counts no longer match the key, so the links lose their
    // numbers until the new ones arrive.
    const counts = related?.of === key ? related?.counts : undefined;
    // Two foreign keys of the same table would give two equal links. Their columns are then added,
    // as in "orders.buyer" and "orders.seller".
    const isAmbiguous = (table: string): boolean => referencedBy.filter((other) => other.table === table).length > 1;
    return (
        <div className="related" role="region" aria-label="Rows that refer to the active one">
            <span className="muted">
                Rows that refer to {model.place.name} {columns.length > 0 && from}:
            </span>
            {referencedBy.map((relation, at) => {
                const foreignKey: InboundForeignKey = {
                    referencingSchema: relation.schema,
                    referencingTable: relation.table,
                    referencingColumns: relation.columns,
                    referencedColumns: relation.targetColumns,
                    isLoose: relation.isLoose,
                };
                // No row can refer to a NULL.
                const rows = buildInboundForeignKeyFilters(foreignKey, valuesNow, relation.isLoose) ? counts?.get(at) : 0;
                const name = isAmbiguous(relation.table) ? `${relation.table}.${relation.columns.join(", ")}` : relation.table;
                // An exact 0 leads nowhere and becomes plain text. An undefined count means that
                // it is still missing or took too long, so the link stays, without a number.
                return rows === 0 ? (
                    <span key={at} className="muted">
                        {name} 0
                    </span>
                ) : (
                    <button key={at} type="button" className="link" onClick={() => void drill(foreignKey)}>
                        {name} {rows !== undefined && shownCount(rows)}
                    </button>
                );
            })}
        </div>
    );
}
