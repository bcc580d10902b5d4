/*
 * Shows the largest tables with their rows, index share and size, and how much they have grown if
 * an earlier moment is known for comparison. `since` controls everything about growth: without it,
 * both the remark in the heading and the last column are left out. A double click on a row opens
 * that table.
 */
import type { ReactNode } from "react";
import type { SavedConnection } from "../../backend/connections/savedConnection.ts";
import type { Size, Sizes } from "../../backend/performance-dashboard/requests.ts";
import { sizeText } from "../files/fileFacts.ts";
import { openTableTab } from "../tables/openTableTab.ts";
import { dayOrClock } from "./values.ts";

/**
 * Missing growth counts as 0 and gives an empty text. The sign is written separately and the size
 * is formatted from the absolute value, so a change of -2,048 becomes "−" followed by the text for
 * 2,048 bytes.
 */
const grownText = ({ grown = 0 }: Size): string => (grown === 0 ? "" : `${grown > 0 ? "+" : "−"}${sizeText(Math.abs(grown))}`);

/**
 * A row's key is the JSON of database, schema and name, because joining them with dots could make
 * two different tables look alike if a name contains a dot. When a row is opened, its own database
 * comes first and the one for the whole list is the fallback.
 */
export function SizeTable({ connection, sizes }: { connection: SavedConnection; sizes: Sizes }): ReactNode {
    // An undefined database means that the list covers all databases, as the heading then says.
    const { tables, bytes, database, since } = sizes;
    // The total goes through the same function as each row. An empty result becomes "unchanged" in
    // the heading, while a row's cell stays blank.
    const change = grownText(sizes);
    return (
        <section>
            <header className="list-head">
                <h2>Largest tables</h2>
                <small>
                    {database ?? "all databases"}: {sizeText(bytes)}
                    {since !== undefined && `, ${change || "unchanged"} since ${dayOrClock(since)}`}
                </small>
            </header>
            {tables.length === 0 ? (
                <p className="list-empty muted">There are no tables that your login can see.</p>
            ) : (
                <table className="performance-table" aria-label="Largest tables">
                    <thead>
                        <tr>
                            <th className="fills">Table</th>
                            <th className="number" data-hint="The server's estimate">
                                Rows
                            </th>
                            <th className="number" data-hint="Share of the size taken by indexes">
                                Indexes
                            </th>
                            <th className="number">Size</th>
                            {since !== undefined && <th className="number">Grown since {dayOrClock(since)}</th>}
                        </tr>
                    </thead>
                    <tbody>
                        {tables.map((table) => (
                            <tr
                                key={JSON.stringify([table.database, table.schema, table.name])}
                                onDoubleClick={() => openTableTab({ connection, database: table.database ?? database }, table)}
                            >
                                <td className="fills">{[table.database, table.schema, table.name].filter(Boolean).join(".")}</td>
                                <td className="number">{table.rows.toLocaleString("en")}</td>
                                <td className="number">{sizeText(table.indexBytes)}</td>
                                <td className="number">{sizeText(table.bytes)}</td>
                                {since !== undefined && <td className="number">{grownText(table)}</td>}
                            </tr>
                        ))}
                    </tbody>
                </table>
            )}
        </section>
    );
}
