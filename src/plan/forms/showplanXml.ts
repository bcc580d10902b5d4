/*
 * Turns a SQL Server showplan in XML into plans, one for each query plan that has a root operator.
 * plansIn searches the parsed tree for query plans and remembers the statement around them; planOf
 * then has operatorOf build the operators recursively and adds times, waits, parameters, warnings
 * and wished indexes. Deep searches go through within, which stops at nested operators, so that an
 * operator doesn't pick up the properties of its inputs. Figures of the actual run are used where
 * the plan holds them.
 */
import { waitOf } from "../../../backend/session-browser/mssqlWaits.ts";
import { quotedName } from "../../../language/sqlNames.ts";
import { DEFAULT_DEADLOCK_LIMITS } from "../../deadlock/limits.ts";
import { childrenNamed, firstChildNamed, parseReportXml, type XmlTreeNode } from "../../deadlock/xmlTree.ts";
import { shownTime, worthTelling } from "../findings.ts";
import type { ToldOperator, ToldPlan } from "../finishPlan.ts";
import type { OperatorKind } from "../operatorKinds.ts";
import { deepestPlan, PlanProblem, type WishedIndex } from "../plan.ts";
import { nextDepth, numberOf } from "./json.ts";

/** An operator takes up two levels of elements, and its properties need some more. */
const limits = { ...DEFAULT_DEADLOCK_LIMITS, maxDepth: 2 * deepestPlan + 200 };

/**
 * The leaves of a clustered index are the rows of the table, so scanning it counts as reading the
 * whole table. Hash Match and the spools are missing because kindOf works them out.
 */
const kinds: Partial<Record<string, OperatorKind>> = {
    "Table Scan": "wholeTable",
    "Clustered Index Scan": "wholeTable",
    "Columnstore Index Scan": "wholeTable",
    "Index Scan": "wholeIndex",
    "Index Seek": "byIndex",
    "Clustered Index Seek": "byIndex",
    "Key Lookup": "fetch",
    "RID Lookup": "fetch",
    "Nested Loops": "loopJoin",
    "Merge Join": "mergeJoin",
    "Adaptive Join": "hashJoin",
    "Stream Aggregate": "group",
    "Window Aggregate": "window",
    Sort: "sort",
    Filter: "filter",
    "Compute Scalar": "compute",
    Top: "limit",
    Concatenation: "union",
    Parallelism: "gather",
    Segment: "window",
    "Sequence Project": "window",
    "Table Insert": "insert",
    "Clustered Index Insert": "insert",
    "Index Insert": "insert",
    "Table Update": "update",
    "Clustered Index Update": "update",
    "Index Update": "update",
    "Table Delete": "delete",
    "Clustered Index Delete": "delete",
    "Index Delete": "delete",
    "Table Merge": "merge",
    "Clustered Index Merge": "merge",
};

/**
 * Removes one bracket at each end, so [dbo] becomes dbo. A missing name becomes an empty string
 * rather than undefined.
 */
const bare = (name: string | undefined): string => (name ?? "").replaceAll(/^\[|\]$/g, "");
const attribute = (node: XmlTreeNode | undefined, name: string): string | undefined => node?.attributes.get(name);
const figure = (node: XmlTreeNode | undefined, name: string): number | undefined => numberOf(attribute(node, name));

/** The nearest elements with a given name, not counting those inside other operators. */
function within(node: XmlTreeNode, name: string): XmlTreeNode[] {
    // The name is compared before the stop at RelOp, so a search for RelOp itself finds the direct
    // inputs, however many elements wrap them. A match isn't searched further, so an outer
    // ScalarOperator hides those nested in it.
    return node.children.flatMap((child) => (child.name === name ? [child] : child.name === "RelOp" ? [] : within(child, name)));
}

const columnsOf = (nodes: XmlTreeNode[]): string[] =>
    nodes.flatMap((node) => within(node, "ColumnReference")).map((column) => bare(attribute(column, "Column")));

const scalarOf = (nodes: XmlTreeNode[]): string =>
    nodes
        .flatMap((node) => within(node, "ScalarOperator"))
        .map((scalar) => attribute(scalar, "ScalarString"))
        .filter(Boolean)
        .join(" and ");

/** Turns `SpillToTempDb` into "Spill to temp db". */
const worded = (name: string): string => {
    const words = name.replaceAll(/([a-z])([A-Z])/g, "$1 $2").toLowerCase();
    return words.charAt(0).toUpperCase() + words.slice(1);
};

const figuresOf = ({ attributes }: XmlTreeNode): string => [...attributes].map(([name, value]) => `${worded(name)} ${value}`).join(", ");

function warningsOf(node: XmlTreeNode): string[] {
    const warnings = firstChildNamed(node, "Warnings");
    if (!warnings) {
        return [];
    }
    // Flags are attributes, while other warnings are child elements. A NoJoinPredicate attribute
    // of true or 1 becomes "No join predicate."
    const flags = [...warnings.attributes].filter(([, value]) => value === "true" || value === "1").map(([name]) => `${worded(name)}.`);
    return [
        ...flags,
        ...warnings.children.map((warning) => {
            const { name } = warning;
            if (name === "ColumnsWithNoStatistics") {
                return `There are no statistics for ${columnsOf([warning]).join(", ")}, so the server guessed.`;
            }
            if (name === "PlanAffectingConvert") {
                return `A conversion may spoil the plan: ${attribute(warning, "Expression") ?? "unknown"}.`;
            }
            const figures = figuresOf(warning);
            // A SpillToTempDb element with a SpillLevel of 1 becomes "Spill to temp db: Spill
            // level 1."; without attributes, the colon is dropped too.
            return `${worded(name)}${figures && `: ${figures}`}.`;
        }),
    ];
}

/** The actual figures. An executed plan has them for each thread; the first thread only gathers rows. */
function realOf(node: XmlTreeNode): Partial<ToldOperator> & { read?: number; reads?: number; isBatch: boolean } {
    const threads = within(node, "RunTimeCountersPerThread");
    // The first thread of a parallel operator may not do any of the work, so the second is looked
    // at as well. Without threads, the result is false.
    const isBatch = attribute(threads[0], "ActualExecutionMode") === "Batch" || attribute(threads[1], "ActualExecutionMode") === "Batch";
    if (threads.length === 0) {
        // Nothing but isBatch is returned here, so operatorOf keeps its estimated number of runs.
        return { isBatch };
    }
    // Adds up a figure over the threads. If none of them has it, the result is undefined, which
    // keeps a figure that wasn't recorded apart from zero.
    const total = (name: string): number | undefined => {
        const figures = threads.map((thread) => figure(thread, name)).filter((value) => value !== undefined);
        return figures.length > 0 ? figures.reduce((sum, value) => sum + value, 0) : undefined;
    };
    const runs = total("ActualExecutions") ?? 0;
    const active = threads.filter((thread) => Number(figure(thread, "ActualExecutions")) > 0).length;
    const times = threads.map((thread) => figure(thread, "ActualElapsedms")).filter((value) => value !== undefined);
    // Threads work side by side, so the slowest one gives the time: 80, 100 and 90 ms make 100. An
    // empty list needs the check because Math.max would return -Infinity.
    const time = times.length > 0 ? Math.max(...times) : undefined;
    // With 4 active threads and 4 runs in all, expectedRuns is 1; with 100 runs in all, it is 100.
    return {
        rows: total("ActualRows"),
        runs,
        // All threads of a single run share its expected rows. In a loop, each thread has runs of its own.
        expectedRuns: runs > active ? runs : 1,
        // In batch mode, an operator's time is its own; otherwise it includes everything below it.
        ...(isBatch ? { ownTime: time } : { totalTime: time }),
        read: total("ActualRowsRead"),
        reads: total("ActualLogicalReads"),
        isBatch,
    };
}

function kindOf(physical: string, logical: string, isLookup: boolean): OperatorKind | undefined {
    // A lookup can appear as a Clustered Index Seek with a flag, so the flag has to be tested
    // before the name.
    if (isLookup) {
        return "fetch";
    }
    if (physical === "Hash Match") {
        // Hash Match does several jobs, and the logical operation tells them apart. Names that
        // contain none of these words, such as Inner Join, count as joins.
        return /Aggregate/.test(logical) ? "group" : /Distinct/.test(logical) ? "distinct" : /Union/.test(logical) ? "union" : "hashJoin";
    }
    return kinds[physical] ?? (physical.endsWith("Spool") ? "keep" : undefined);
}

function operatorOf(node: XmlTreeNode, depth: number): ToldOperator {
    const [physical = "", logical = ""] = [attribute(node, "PhysicalOp"), attribute(node, "LogicalOp")];
    const object = within(node, "Object")[0];
    const { read, reads, isBatch, ...real } = realOf(node);
    const isLookup = within(node, "IndexScan").some((scan) => ["1", "true"].includes(attribute(scan, "Lookup") ?? ""));
    const predicate = scalarOf(within(node, "Predicate"));
    const seek = within(node, "SeekPredicates").concat(within(node, "SeekPredicate"));
    const ordered = columnsOf(within(node, "OrderBy"));
    const grouped = columnsOf(within(node, "GroupBy"));
    const hashed = columnsOf(within(node, "HashKeysProbe"));
    const outer = columnsOf(within(node, "OuterReferences"));
    // The first run counts as neither a rebind nor a rewind, hence the 1: with 9 rebinds and 90
    // rewinds, 100 runs are expected.
    const estimatedRuns = 1 + (figure(node, "EstimateRebinds") ?? 0) + (figure(node, "EstimateRewinds") ?? 0);
    // The spread of real must come after the estimates, so that expectedRuns of an executed
    // operator replaces the estimated number. Without an object, the operator is described by the
    // first list of columns that isn't empty, from the sort order to the outer references.
    return {
        kind: kindOf(physical, logical, isLookup),
        name: physical === logical || logical === "" ? physical : `${physical} (${logical})`,
        on: object ? bare(attribute(object, "Table")) : [ordered, grouped, hashed, outer].find(({ length }) => length > 0)?.join(", "),
        index: bare(attribute(object, "Index")),
        rowsPerRun: figure(node, "EstimateRows"),
        expectedRuns: estimatedRuns,
        totalCost: figure(node, "EstimatedTotalSubtreeCost"),
        ...real,
        details: [
            ["Schema", bare(attribute(object, "Schema"))],
            ["Condition", predicate],
            ["Seek condition", columnsOf(seek)],
            ["Seek values", scalarOf(seek)],
            ["Order", ordered],
            ["Groups", grouped],
            ["Rows read, real", read],
            ["Rows read, expected", figure(node, "EstimatedRowsRead")],
            ["Pages read", reads],
            ["Processor cost", figure(node, "EstimateCPU")],
            ["Disk cost", figure(node, "EstimateIO")],
            ["Row size (bytes)", figure(node, "AvgRowSize")],
            ["Rows in the table", figure(node, "TableCardinality")],
            ["In parallel", ["1", "true"].includes(attribute(node, "Parallel") ?? "")],
            ["In batches", isBatch],
            ["Columns", columnsOf(childrenNamed(node, "OutputList"))],
            ["Number in the plan", attribute(node, "NodeId")],
        ],
        warnings: warningsOf(node),
        inputs: within(node, "RelOp").map((input) => operatorOf(input, nextDepth(depth))),
    };
}

function wishesOf(plan: XmlTreeNode): WishedIndex[] {
    return within(plan, "MissingIndexGroup").flatMap((group) =>
        childrenNamed(group, "MissingIndex").map((index) => {
            const columns = (usage: string): string[] =>
                childrenNamed(index, "ColumnGroup")
                    .filter((columnGroup) => attribute(columnGroup, "Usage") === usage)
                    .flatMap((columnGroup) => childrenNamed(columnGroup, "Column"))
                    .map((column) => attribute(column, "Name") ?? "");
            // Columns compared for equality go first, because an index can't narrow its search by
            // the columns that follow a range.
            const keys = [...columns("EQUALITY"), ...columns("INEQUALITY")];
            const included = columns("INCLUDE");
            const [schema = "", table = ""] = [attribute(index, "Schema"), attribute(index, "Table")];
            const include = included.length > 0 ? `\n    INCLUDE (${included.join(", ")})` : "";
            // The name is cut to 100 characters before the prefix is added and it is quoted, which
            // leaves room within the server's limit of 128. [Orders] and [CustomerId] give
            // IX_Orders_CustomerId.
            const name = quotedName("mssql", `IX_${[table, ...keys].map(bare).join("_").slice(0, 100)}`);
            // Names in the statement keep the brackets that the plan gives them, while the
            // separate lists are for reading and go through bare. An impact of 85 becomes a gain
            // of 0.85.
            return {
                table: `${bare(schema)}.${bare(table)}`,
                keys: keys.map(bare),
                included: included.map(bare),
                gain: (figure(group, "Impact") ?? 0) / 100,
                sql: `CREATE INDEX ${name}\n    ON ${schema}.${table} (${keys.join(", ")})${include};`,
            };
        }),
    );
}

/** Waits that are normal, since the threads of a parallel plan wait for each other. */
const isInner = /^(?:CX|SOS_|HT|BP|EXECSYNC|EXCHANGE)/;

/** What took a large part of the time without being an operator: functions that the server calls for each row, or the longest wait. */
function delayOf(plan: XmlTreeNode, whole: number | undefined): string | undefined {
    // Functions are tested before the waits, and a large share of the time ends the search here.
    // Without a total time, neither is reported, as there is nothing to compare with.
    const inFunctions = figure(firstChildNamed(plan, "QueryTimeStats"), "UdfElapsedTime") ?? 0;
    if (whole !== undefined && inFunctions > whole * worthTelling) {
        return `Functions that it calls took ${shownTime(Math.min(inFunctions, whole))} of ${shownTime(whole)}.`;
    }
    const [longest] = within(plan, "Wait")
        .map((wait) => ({ type: attribute(wait, "WaitType") ?? "", time: figure(wait, "WaitTimeMs") ?? 0 }))
        .filter(({ type }) => !isInner.test(type))
        .toSorted((one, other) => other.time - one.time);
    // The waits of several threads can add up to more than the total time.
    return whole !== undefined && longest && longest.time > whole * worthTelling
        ? `It waited ${shownTime(Math.min(longest.time, whole))} of ${shownTime(whole)} for ${waitOf(longest.type)}.`
        : undefined;
}

/** The server counts no rows for some operators, such as the conversion in COUNT(*). */
const hasRun = ({ rows, inputs }: ToldOperator): boolean => rows !== undefined || inputs.some(hasRun);

function planOf(statement: XmlTreeNode | undefined, plan: XmlTreeNode): ToldPlan[] {
    // Only an operator directly below the plan can be the root. A plan without one yields an empty
    // list, which disappears when plansIn flattens the results.
    const [first] = childrenNamed(plan, "RelOp");
    if (!first) {
        return [];
    }
    const root = operatorOf(first, 0);
    const time = firstChildNamed(plan, "QueryTimeStats");
    const memory = firstChildNamed(plan, "MemoryGrantInfo");
    // A parameter shows its value in this run if the plan has it, and otherwise the one that the
    // plan was compiled for. Searches from the plan stop at the root operator, so the waits and
    // warnings here belong to the whole plan.
    return [
        {
            root,
            text: attribute(statement, "StatementText")?.trim(),
            isReal: hasRun(root),
            time: figure(time, "ElapsedTime"),
            details: [
                ["Kind", attribute(statement, "StatementType")],
                ["Cost", figure(statement, "StatementSubTreeCost")],
                ["Time (ms)", figure(time, "ElapsedTime")],
                ["Processor time (ms)", figure(time, "CpuTime")],
                ["Processes", figure(plan, "DegreeOfParallelism")],
                ["Why not parallel", attribute(plan, "NonParallelPlanReason")],
                ["Memory granted (kB)", figure(memory, "GrantedMemory")],
                ["Memory used (kB)", figure(memory, "MaxUsedMemory")],
                ...within(plan, "Wait").map(
                    (wait) => [`Waited for ${attribute(wait, "WaitType")} (ms)`, figure(wait, "WaitTimeMs")] as const,
                ),
                ...within(plan, "ParameterList")
                    .flatMap((list) => childrenNamed(list, "ColumnReference"))
                    .map(
                        (parameter) =>
                            [
                                `Parameter ${attribute(parameter, "Column")}`,
                                attribute(parameter, "ParameterRuntimeValue") ?? attribute(parameter, "ParameterCompiledValue"),
                            ] as const,
                    ),
                ["Query hash", attribute(statement, "QueryHash")],
            ],
            warnings: warningsOf(plan),
            delay: delayOf(plan, figure(time, "ElapsedTime")),
            wishes: wishesOf(plan),
        },
    ];
}

/** All statements with a plan, including those inside IF, cursors and procedures. */
function plansIn(nodes: XmlTreeNode[], statement: XmlTreeNode | undefined): ToldPlan[] {
    return nodes.flatMap((node) => {
        // The nearest statement around a plan supplies its text, so a statement nested in an IF
        // replaces the IF for its own plans.
        const current = node.name.startsWith("Stmt") ? node : statement;
        return node.name === "QueryPlan" ? planOf(current, node) : node.name === "RelOp" ? [] : plansIn(node.children, current);
    });
}

export function readShowplanXml(text: string): ToldPlan[] {
    // A file declares its encoding, which no longer applies to the text.
    const parsed = parseReportXml(text, limits);
    // A failed parse is passed on as a PlanProblem with the parser's message, whereas XML that
    // parses but holds no query plan gives an empty list.
    if (!parsed.ok) {
        throw new PlanProblem(parsed.error.message);
    }
    return plansIn(parsed.root, undefined);
}
