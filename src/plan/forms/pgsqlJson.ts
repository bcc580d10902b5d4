/*
 * Turns the JSON plan of PostgreSQL into a tree of operators, with measured rows and times as
 * totals instead of the averages per run that the server reports. The order of steps matters:
 * operatorOf builds the tree, findUsers then walks it side by side with the JSON, and after that
 * foldParts gets the tree. Triggers are added last, because their share of the time depends on the
 * total of the folded plan.
 */
import type { ToldOperator, ToldPlan } from "../finishPlan.ts";
import type { OperatorKind } from "../operatorKinds.ts";
import { shownTime, worthTelling } from "../findings.ts";
import { foldParts } from "./foldParts.ts";
import { nextDepth, numberOf, textOf, type JsonObject } from "./json.ts";

const kinds: Partial<Record<string, OperatorKind>> = {
    "Seq Scan": "wholeTable",
    "Index Scan": "byIndex",
    "Index Only Scan": "byIndex",
    "Bitmap Index Scan": "byIndex",
    "Bitmap Heap Scan": "fetch",
    "Tid Scan": "fetch",
    "Foreign Scan": "read",
    "CTE Scan": "read",
    "Function Scan": "read",
    "Subquery Scan": "subquery",
    "Hash Join": "hashJoin",
    "Merge Join": "mergeJoin",
    "Nested Loop": "loopJoin",
    Hash: "hash",
    Sort: "sort",
    "Incremental Sort": "sort",
    Group: "group",
    Unique: "distinct",
    WindowAgg: "window",
    Limit: "limit",
    Append: "union",
    "Merge Append": "union",
    Materialize: "keep",
    Memoize: "keep",
    Gather: "gather",
    "Gather Merge": "gather",
    Result: "result",
};

const changes: Partial<Record<string, OperatorKind>> = { Insert: "insert", Update: "update", Delete: "delete", Merge: "merge" };

/** Fields that are used elsewhere, or that already appear in the picture. */
const quiet = new Set([
    "Node Type",
    "Plans",
    "Parent Relationship",
    "Startup Cost",
    "Total Cost",
    "Plan Rows",
    "Plan Width",
    "Actual Startup Time",
    "Actual Total Time",
    "Actual Rows",
    "Actual Loops",
    "Relation Name",
    "Index Name",
    "Workers",
]);

/** Sizes are in pages, which have 8 kB unless the server was built differently. */
function shownPages(name: string, pages: unknown): unknown {
    // A count of zero becomes undefined, whatever its unit. 1234 in a field ending in Blocks
    // becomes "1,234 pages", and other figures stay as they are.
    return pages === 0 ? undefined : name.endsWith("Blocks") ? `${Number(pages).toLocaleString("en")} pages` : pages;
}

const isCount = (name: string): boolean => / Blocks$|^WAL | Time$/.test(name);

function warningsOf(node: JsonObject): string[] {
    // A missing field becomes NaN in these comparisons, which makes them false, so a plan that
    // wasn't executed gets no warnings from them.
    const found: (string | false | undefined)[] = [
        node["Sort Space Type"] === "Disk"
            && `It sorted on disk (${numberOf(node["Sort Space Used"])?.toLocaleString("en")} kB), because memory (work_mem) ran out.`,
        Number(node["Hash Batches"]) > 1
            && `The hash table didn't fit into memory (work_mem) and was split into ${numberOf(node["Hash Batches"])} parts.`,
        Number(node["HashAgg Batches"]) > 1
            && `The groups didn't fit into memory (work_mem) and were split into ${numberOf(node["HashAgg Batches"])} parts.`,
        Number(node["Lossy Heap Blocks"]) > 0 && "The bitmap didn't fit into memory (work_mem), so whole pages were searched.",
        Number(node["Workers Launched"]) < Number(node["Workers Planned"])
            && `Only ${numberOf(node["Workers Launched"])} of ${numberOf(node["Workers Planned"])} helping processes could start.`,
    ];
    return found.filter((text) => typeof text === "string");
}

function kindOf(node: JsonObject): OperatorKind | undefined {
    const type = textOf(node["Node Type"]) ?? "";
    if (type === "Aggregate") {
        return node.Strategy === "Plain" ? "total" : "group";
    }
    if (type === "ModifyTable") {
        return changes[textOf(node.Operation) ?? ""];
    }
    // Without a condition or an ordering operator to steer it, an index scan reads the index from
    // end to end, even if a Filter then drops rows.
    return kinds[type] === "byIndex" && node["Index Cond"] === undefined && node["Order By"] === undefined ? "wholeIndex" : kinds[type];
}

/**
 * `crew` is the number of processes that share the runs below an operator that gathers their rows. `leads` is whether the gathering process
 * is one of them.
 */
function operatorOf(node: JsonObject, depth: number, crew: number, leads: boolean): ToldOperator {
    const launched = numberOf(node["Workers Launched"]);
    const runs = numberOf(node["Actual Loops"]);
    // The server reports averages per run: 5 rows in 3 runs make 15. A missing value counts as 0,
    // but without a number of runs the result is undefined.
    const times = (value: unknown, by = 1): number | undefined => (runs === undefined ? undefined : (numberOf(value) ?? 0) * runs * by);
    // A gathering node sets the crew for what is below it: 2 launched workers and a leading
    // process make 3. Other nodes pass their crew on. The minimum of 1 prevents a division by zero
    // when no worker started and leads is false.
    const below = launched === undefined ? crew : Math.max(1, launched + Number(leads));
    const condition = node["Hash Cond"] ?? node["Merge Cond"] ?? node["Join Filter"] ?? node["Sort Key"] ?? node["Group Key"];
    const plans = (Array.isArray(node.Plans) ? node.Plans : []) as JsonObject[];
    // The rows of a change are those of its RETURNING clause. Without one, the plan doesn't say how many rows were changed.
    const givesNone = node["Node Type"] === "ModifyTable" && !node["Actual Rows"] && !node["Plan Rows"];
    // Simple is the mode of an aggregate that isn't split, so it is left out. Partial, Hashed and
    // Aggregate become "Partial Hashed Aggregate".
    const name = [node["Partial Mode"] !== "Simple" && node["Partial Mode"], node.Strategy, node["Join Type"], node["Node Type"]];
    // The time is divided by the crew because its processes run side by side: 3 runs of 100 ms
    // each, shared by 3 processes, took 100 ms and not 300. The operator itself uses crew, while
    // its inputs get below.
    return {
        kind: kindOf(node),
        name: name.filter(Boolean).join(" "),
        on: textOf(node["Relation Name"] ?? node["CTE Name"] ?? node["Function Name"] ?? node.Alias) ?? textOf(condition),
        index: textOf(node["Index Name"]),
        rowsPerRun: givesNone ? undefined : numberOf(node["Plan Rows"]),
        isPerRow: node["Parent Relationship"] === "SubPlan" && !textOf(node["Subplan Name"])?.startsWith("hashed"),
        // The server never expects less than one row.
        mayBeFewer: node["Plan Rows"] === 1,
        rows: givesNone ? undefined : times(node["Actual Rows"]),
        runs,
        totalTime: node["Actual Total Time"] === undefined ? (runs === 0 ? 0 : undefined) : times(node["Actual Total Time"], 1 / crew),
        totalCost: numberOf(node["Total Cost"]),
        details: Object.entries(node)
            .filter(([field]) => !quiet.has(field))
            .map(([field, value]) => [field, isCount(field) ? shownPages(field, value) : value] as const),
        warnings: warningsOf(node),
        inputs: plans.map((input) => operatorOf(input, nextDepth(depth), below, leads)),
    };
}

function all(operator: ToldOperator): ToldOperator[] {
    return [operator, ...operator.inputs.flatMap(all)];
}

/**
 * Missing times count as 0. For an operator that uses a part listed elsewhere, the result still
 * contains the time of that part, which findUsers relies on.
 */
const ownTimeOf = ({ totalTime = 0, inputs }: ToldOperator): number =>
    totalTime - inputs.reduce((sum, below) => sum + (below.totalTime ?? 0), 0);

/**
 * Finds the operators that use parts of the plan which run once, on first use. These parts are listed at the start of their query, but
 * their time is included in that of the operator that names them.
 */
function findUsers(node: JsonObject, operator: ToldOperator, everything: { operator: ToldOperator; words: string }[]): void {
    const plans = (Array.isArray(node.Plans) ? node.Plans : []) as JsonObject[];
    plans.forEach((plan, at) => {
        // The inputs are in the order of Plans because operatorOf maps them one to one, so the
        // same position finds the matching operator.
        const input = operator.inputs[at]!;
        if (plan["Parent Relationship"] === "InitPlan") {
            const named = textOf(plan["Subplan Name"]) ?? "";
            const [, cte] = /^CTE (.*)$/s.exec(named) ?? [];
            const [, returned] = /returns (\$\d+)/.exec(named) ?? [];
            // "InitPlan 1 (returns $0)" is looked for as $0; without such a parameter, the whole
            // name is looked for.
            const word = returned ?? named;
            // The part's own operators are excluded below, since a part can't be used by something
            // within itself.
            const own = new Set(all(input));
            const users = everything
                .filter(({ operator: other, words }) =>
                    cte === undefined ? words.includes(word) : other.name.endsWith("CTE Scan") && other.on === cte,
                )
                .map(({ operator: other }) => other)
                .filter((other) => !own.has(other));
            // Among several users, the one with the most time of its own is chosen, since the
            // part's time is hidden in it; with equal times the first one stays. If no operator
            // names the part, the one that lists it is taken.
            input.usedBy = users.reduce((most, user) => (ownTimeOf(user) > ownTimeOf(most) ? user : most), users[0] ?? operator);
        }
        findUsers(plan, input, everything);
    });
}

function triggerOf(trigger: JsonObject): ToldOperator {
    const name = textOf(trigger["Trigger Name"]) ?? "Trigger";
    const [time, runs] = [numberOf(trigger.Time), numberOf(trigger.Calls)];
    return {
        // The server's own triggers check foreign keys: whether any rows refer to deleted ones, or whether new rows refer to existing ones.
        kind: name.startsWith("RI_ConstraintTrigger") ? "foreignKey" : "trigger",
        name,
        on: textOf(trigger["Constraint Name"]) ?? name,
        runs,
        totalTime: time,
        details: [["Relation", trigger.Relation]],
        inputs: [],
    };
}

/** In milliseconds. */
const longPlanning = 100;

export function readPgsqlJson(document: JsonObject): ToldPlan {
    const { Plan, Triggers, "Execution Time": time, "Planning Time": planning, Settings, JIT, "Query Identifier": query } = document;
    // The server lists only changed settings, so a missing entry means that the gathering process
    // takes part, which is the default.
    const root = operatorOf(Plan as JsonObject, 0, 1, (Settings as JsonObject | undefined)?.parallel_leader_participation !== "off");
    findUsers(
        Plan as JsonObject,
        root,
        all(root).map((operator) => ({ operator, words: JSON.stringify(operator.details!.filter(([field]) => field !== "Subplan Name")) })),
    );
    const triggers = ((Array.isArray(Triggers) ? Triggers : []) as JsonObject[]).map(triggerOf).filter(({ runs }) => runs !== 0);
    const compiling = numberOf(((JIT as JsonObject | undefined)?.Timing as JsonObject | undefined)?.Total);
    const [whole, planned = 0] = [numberOf(time), numberOf(planning)];
    // Only the first reason that applies is kept, so compiling goes before planning. With a run of
    // 40 ms, 150 ms of planning qualifies; with a run of 10 ms, 80 ms doesn't, as it stays under
    // longPlanning.
    const delay = [
        whole !== undefined
            && (compiling ?? 0) > whole * worthTelling
            && `Compiling it to machine code (jit) took ${shownTime(compiling!)} of ${shownTime(whole)}.`,
        whole !== undefined && planned > whole && planned > longPlanning && `Planning it took ${shownTime(planned)}, longer than the run.`,
    ].find((text) => typeof text === "string");
    const folded = foldParts(root);
    if (triggers.length > 0 && folded.totalTime !== undefined) {
        // Triggers that run before a row is changed are included in the time of that change; the others run after everything else.
        const after = Math.max(0, (whole ?? 0) - folded.totalTime);
        const took = triggers.reduce((sum, { totalTime = 0 }) => sum + totalTime, 0);
        // Only time that the plan hasn't covered is added: with 100 ms in all, 70 ms in the plan
        // and 50 ms in triggers, the root grows by 30 ms to 100.
        folded.totalTime += Math.min(after, took);
        folded.inputs.push(...triggers);
    }
    return {
        root: folded,
        delay,
        isReal: root.runs !== undefined,
        costPerRun: true,
        time: numberOf(time),
        details: [
            ["Execution time (ms)", time],
            ["Planning time (ms)", planning],
            ["Compiling to machine code (ms)", compiling],
            ...Object.entries((Settings as JsonObject | undefined) ?? {}).map(([name, value]) => [`Setting ${name}`, value] as const),
            ["Query identifier", query],
        ],
    };
}
