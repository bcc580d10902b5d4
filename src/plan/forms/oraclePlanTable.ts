/*
 * Turns the rows of an Oracle plan table into a tree of operators. The rows are sorted by number
 * and grouped by the number of their parent; one recursive walk from the lowest number then builds
 * the operators along with their inputs. The walk uses up the map of groups as it goes, so a map
 * serves for a single walk.
 */
import { groupBy } from "../../utils/groupBy.ts";
import type { ToldOperator, ToldPlan } from "../finishPlan.ts";
import type { OperatorKind } from "../operatorKinds.ts";
import { nextDepth, numberOf, textOf, type JsonObject } from "./json.ts";

/**
 * The first matching form wins, so narrow forms must stay above the wide ones: MERGE JOIN would
 * otherwise become a merge, and SORT AGGREGATE a plain sort. TABLE ACCESS BY INDEX ROWID fails the
 * first form and becomes a fetch through the second.
 */
const kinds: [form: RegExp, kind: OperatorKind][] = [
    [/^TABLE ACCESS (?:STORAGE )?(?:INMEMORY )?FULL/, "wholeTable"],
    [/^TABLE ACCESS/, "fetch"],
    [/^INDEX (?:STORAGE )?(?:FAST )?FULL/, "wholeIndex"],
    [/^(?:INDEX|BITMAP INDEX|DOMAIN INDEX)/, "byIndex"],
    [/^HASH JOIN/, "hashJoin"],
    [/^MERGE JOIN/, "mergeJoin"],
    [/^NESTED LOOPS/, "loopJoin"],
    [/^SORT AGGREGATE/, "total"],
    [/^(?:SORT|HASH) GROUP BY/, "group"],
    [/^(?:SORT|HASH) UNIQUE/, "distinct"],
    [/^BUFFER SORT/, "keep"],
    [/^SORT/, "sort"],
    [/^WINDOW/, "window"],
    [/^FILTER/, "filter"],
    [/^COUNT STOPKEY/, "limit"],
    [/^(?:UNION|CONCATENATION|INTERSECTION|MINUS)/, "union"],
    [/^VIEW/, "subquery"],
    [/^PX /, "gather"],
    [/^(?:INSERT STATEMENT|LOAD TABLE)/, "insert"],
    [/^UPDATE/, "update"],
    [/^DELETE/, "delete"],
    [/^MERGE/, "merge"],
    [/^SELECT STATEMENT/, "result"],
];

const quiet = new Set(["id", "parent_id", "operation", "options", "object_name", "cost", "cardinality", "last_starts", "last_output_rows"]);

const names: Partial<Record<string, string>> = {
    last_elapsed_time: "Time with its inputs (µs)",
    last_cr_buffer_gets: "Blocks read",
    last_disk_reads: "Blocks from disk",
    last_memory_used: "Memory (bytes)",
    last_tempseg_size: "Temporary space (bytes)",
    temp_space: "Temporary space, expected (bytes)",
};

/**
 * A field without a wording of its own is made readable: access_predicates becomes "Access
 * predicates".
 */
const worded = (field: string): string => names[field] ?? field.charAt(0).toUpperCase() + field.slice(1).replaceAll("_", " ");

function operatorOf(row: JsonObject, inputsOf: Map<string, JsonObject[]>, depth: number): ToldOperator {
    const name = [row.operation, row.options].filter(Boolean).join(" ");
    const kind = kinds.find(([form]) => form.test(name))?.[1];
    const isIndex = kind === "byIndex" || kind === "wholeIndex";
    // This is in microseconds, while totalTime is in milliseconds: 2500 becomes 2.5.
    const time = numberOf(row.last_elapsed_time);
    // The inputs are taken out of the map before the recursion below, so a row that names itself
    // as its parent can't keep it going forever.
    const inputs = inputsOf.get(String(row.id)) ?? [];
    // If two rows have the same number, only the first one gets the inputs.
    inputsOf.delete(String(row.id));
    const spilled = numberOf(row.last_tempseg_size);
    const object = textOf(row.object_name);
    // The alias identifies the table that an index belongs to: "E"@"SEL$1".
    const [, alias] = /^"?([^"@]+)"?@/.exec(textOf(row.object_alias) ?? "") ?? [];
    return {
        kind,
        name,
        on: isIndex ? (alias ?? object) : (object ?? textOf(row.access_predicates)),
        index: isIndex ? object : undefined,
        rowsPerRun: numberOf(row.cardinality),
        rows: numberOf(row.last_output_rows),
        runs: numberOf(row.last_starts),
        totalTime: time === undefined ? undefined : time / 1000,
        totalCost: numberOf(row.cost),
        details: Object.entries(row)
            .filter(([field]) => !quiet.has(field))
            .map(([field, value]) => [worded(field), numberOf(value) ?? value] as const),
        warnings: spilled ? [`It used ${spilled.toLocaleString("en")} bytes of temporary space, because memory ran out.`] : [],
        inputs: inputs.map((input) => operatorOf(input, inputsOf, nextDepth(depth))),
    };
}

/** Reads rows of PLAN_TABLE or V$SQL_PLAN_STATISTICS_ALL. */
export function readOraclePlanTable(document: JsonObject): ToldPlan | undefined {
    const rows = (document.plan_table as JsonObject[]).toSorted((one, other) => Number(one.id) - Number(other.id));
    // The first row is left out, since it is the root whatever its parent_id says. Rows whose
    // parent isn't in the table are not reached by the walk.
    const inputsOf = groupBy(rows.slice(1), ({ parent_id: parent }) => String(parent));
    const root = rows[0] && operatorOf(rows[0], inputsOf, 0);
    // One row with a number of starts is enough to count the plan as executed. Without any rows,
    // the result is undefined.
    return root && { root, isReal: rows.some(({ last_starts: starts }) => numberOf(starts) !== undefined), costPerRun: true };
}
