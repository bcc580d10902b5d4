/*
 * Builds a starting GRAPH_TABLE query for an Oracle property graph and opens it in a script. First
 * it reads a pattern from the data dictionary: one edge, the vertices at both ends, and a few
 * properties of each. A separate function without access to the connection turns the graph's name
 * and the pattern into text. The pattern is optional there, so a graph without edges or a failed
 * read still leads to a script, only with a plainer query.
 */
import type { SavedConnection } from "../../backend/connections/savedConnection.ts";
import { nameInSql, pathInSql } from "../../language/sqlNames.ts";
import { tell } from "../pieces/toasts.tsx";
import { createExplorerExecutionId, endExecution, executeQueryV2 } from "../sessions/executeQueryV2.ts";
import { sessionRequests } from "../sessions/sessionStore.ts";
import { opensLater } from "../workspace/openLater.ts";
import { openScript } from "./openObject.ts";

/**
 * Both parts are compared exactly with the dictionary's owner and graph name, so they need the
 * same case as there.
 */
interface GraphName {
    schema: string;
    name: string;
}

/** An edge of the graph and the kinds of vertices that it joins, each with some of its properties. */
export interface GraphPattern {
    source: GraphElement;
    edge: GraphElement;
    destination: GraphElement;
}

/**
 * `properties` is empty if the label has none, because the query's left join then returns a single
 * row with a null property.
 */
interface GraphElement {
    label: string;
    properties: string[];
}

/** Enough to recognise an element. */
const mostProperties = 3;

/** The graph's first edge and the vertices that it joins, each by its first label. */
const patternQuery = `
WITH graph AS (SELECT :1 AS owner, :2 AS name FROM dual),
edge AS (
    SELECT MIN(r.edge_tab_name) AS name FROM all_pg_edge_relationships r JOIN graph g ON r.owner = g.owner AND r.graph_name = g.name
),
part AS (
    SELECT 'edge' AS name, edge.name AS element FROM edge
    UNION
    SELECT LOWER(r.edge_end), r.vertex_tab_name FROM all_pg_edge_relationships r
    JOIN graph g ON r.owner = g.owner AND r.graph_name = g.name
    JOIN edge ON edge.name = r.edge_tab_name
),
label AS (
    SELECT part.name AS part, MIN(l.label_name) AS name FROM part, graph g
    JOIN all_pg_element_labels l ON l.owner = g.owner AND l.graph_name = g.name
    WHERE l.element_name = part.element GROUP BY part.name
)
SELECT label.part, label.name, p.property_name FROM label CROSS JOIN graph g
LEFT JOIN all_pg_label_properties p ON p.owner = g.owner AND p.graph_name = g.name AND p.label_name = label.name
ORDER BY label.part, p.property_name`;

const name = (text: string): string => nameInSql("oracle", text);

/** A starting query that shows which vertices the graph's edges join. Without a pattern, it identifies the elements by number. */
export function propertyGraphQuery({ schema, name: graph }: GraphName, pattern?: GraphPattern): string {
    // The destructuring below relies on this order, and the ID expressions on these variable
    // names.
    const parts: [variable: string, element: GraphElement | undefined, id: string][] = [
        ["a", pattern?.source, "VERTEX_ID(a) AS a"],
        ["e", pattern?.edge, "EDGE_ID(e) AS e"],
        ["b", pattern?.destination, "VERTEX_ID(b) AS b"],
    ];
    const [a, e, b] = parts.map(([variable, element]) => (element ? `${variable} IS ${name(element.label)}` : variable));
    // An element without properties contributes its ID, so COLUMNS never ends up empty. The prefix
    // keeps equal names apart: if both ends have NAME, the columns are A_NAME and B_NAME.
    const columns = parts.flatMap(([variable, element, id]) =>
        element && element.properties.length > 0
            ? element.properties.map((property) => `${variable}.${name(property)} AS ${name(`${variable.toUpperCase()}_${property}`)}`)
            : [id],
    );
    return `SELECT *
FROM GRAPH_TABLE (${pathInSql("oracle", schema, graph)}
    MATCH (${a}) -[${e}]-> (${b})
    COLUMNS (
        ${columns.join(",\n        ")}
    )
)
FETCH FIRST 100 ROWS ONLY;
`;
}

/**
 * Without any edges, MIN yields null, no label matches it and there are no rows, so the result is
 * undefined.
 */
async function readPattern(connection: string, { schema, name: graph }: GraphName): Promise<GraphPattern | undefined> {
    const id = createExplorerExecutionId();
    try {
        const { entries } = await executeQueryV2({ text: patternQuery, parameters: [schema, graph] }, { connection, id });
        const result = entries.find((entry) => entry.kind === "result");
        const { rows } = result ? await sessionRequests.rows(result.id, 0, result.rows, 0, 3) : { rows: [] };
        const element = (part: string): GraphElement | undefined => {
            const own = rows.filter(([of]) => of === part);
            // Each row repeats the label beside one property, so the first row is enough for the
            // label. Properties arrive sorted: of A, B, C and D, the first three remain.
            return own[0] && { label: own[0][1]!, properties: own.flatMap(([, , property]) => property ?? []).slice(0, mostProperties) };
        };
        const [source, edge, destination] = ["source", "edge", "destination"].map(element);
        // A pattern with a part missing is given up as a whole.
        return source && edge && destination && { source, edge, destination };
    } finally {
        void endExecution(id);
    }
}

/** Opens a script with a starting query for a property graph. */
export async function openPropertyGraphQuery(connection: SavedConnection, graph: GraphName): Promise<void> {
    // Runs before the read starts. The function that it returns is called once the read has
    // settled, even if it failed.
    const openNow = opensLater();
    const pattern = await readPattern(connection.id, graph).catch((error: Error) => {
        tell(`The graph's labels could not be read, so the query has none: ${error.message}`, { failed: true });
        return undefined;
    });
    openNow(() => openScript({ connection, database: undefined }, propertyGraphQuery(graph, pattern), graph.name));
}
