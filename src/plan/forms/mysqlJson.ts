/*
 * Turns the plans of MySQL and MariaDB into a `ToldPlan`, by two walks. `readMysqlBlocks` starts
 * `operatorOf`, which calls itself for the fields that are operators and leaves tables to
 * `tableOf`. `readMysqlTree` follows the `inputs` lists with `treeOperator` and has `foldParts`
 * merge the hash steps. `readMysqlTreeText` first builds the same nodes from indented lines, then
 * hands them to `readMysqlTree`. Both walks limit their depth with `nextDepth`, and measured
 * figures decide whether a plan counts as real.
 */
import type { ToldOperator, ToldPlan } from "../finishPlan.ts";
import type { OperatorKind } from "../operatorKinds.ts";
import { foldParts } from "./foldParts.ts";
import { isObject, nextDepth, numberOf, textOf, type JsonObject } from "./json.ts";

// MariaDB, and the first version of MySQL's format: field names are the operators, and a list is a join.

/** Objects that only describe the operator that contains them. */
const descriptions = new Set([
    "cost_info",
    "r_engine_stats",
    "rowid_filter",
    "index_merge",
    "windows",
    "range-checked-for-each-record",
    "query_optimization",
]);

/** These only contain another operator, unless there are several. */
const wrappers = new Set(["query_block", "read_sorted_file", "nested_loop", "expression_cache"]);

/** Each element of this field is a separate input. */
const unionParts = "query_specifications";

/**
 * A field name that isn't listed gives an operator without a kind. `table` and `block-nl-join` are
 * handled in the code instead.
 */
const kinds: Partial<Record<string, OperatorKind>> = {
    query_block: "subquery",
    subqueries: "subquery",
    nested_loop: "loopJoin",
    filesort: "sort",
    ordering_operation: "sort",
    grouping_operation: "group",
    duplicates_removal: "distinct",
    temporary_table: "keep",
    materialized: "keep",
    materialized_from_subquery: "keep",
    buffer_result: "keep",
    union_result: "union",
    window_functions_computation: "window",
    windowing: "window",
    having_condition: "filter",
};

/**
 * `tableOf` takes all other access types as reading by index.
 */
const accessKinds: Partial<Record<string, OperatorKind>> = { ALL: "wholeTable", index: "wholeIndex" };

/** Fields that already appear in the picture or in another detail. */
const quiet = new Set(
    "table_name key rows rows_examined_per_scan r_rows r_loops r_table_time_ms r_other_time_ms cost_info update delete insert".split(" "),
);

const changes = ["insert", "update", "delete", "replace"] as const;

/**
 * A list is judged by its first element, so a list of column names stays a plain field, and so
 * does an empty list.
 */
const isOperator = ([name, value]: [string, unknown]): boolean =>
    !descriptions.has(name) && (Array.isArray(value) ? isObject(value[0]) : isObject(value));

/**
 * A table with 2 ms of table time and 0.5 ms of other time gets 2.5 ms of its own. Elsewhere
 * `r_total_time_ms` is preferred to the sum of the parts. `select_id` marks a complete block,
 * whose time goes into `totalTime`, so that `finishPlan` subtracts the inputs from it.
 */
function timeOf(fields: JsonObject): Pick<ToldOperator, "ownTime" | "totalTime"> {
    const table = numberOf(fields.r_table_time_ms);
    const parts = [fields.r_unpack_time_ms, fields.r_other_time_ms].map(numberOf).filter((part) => part !== undefined);
    // A block join compares all rows of both sides itself, which takes far longer than reading them.
    const time = numberOf(fields.r_total_time_ms) ?? (parts.length > 0 ? parts.reduce((sum, part) => sum + part) : undefined);
    // Only the time of a complete block includes everything below it.
    return table === undefined
        ? fields.select_id === undefined
            ? { ownTime: time }
            : { totalTime: time }
        : { ownTime: table + (numberOf(fields.r_other_time_ms) ?? 0) };
}

/**
 * A read cost of 10 and an evaluation cost of 2 give an own cost of 12. `query_cost` is then left
 * out, because `finishPlan` would keep a given total instead of adding up the own cost and the
 * inputs.
 */
function costOf(fields: JsonObject): Pick<ToldOperator, "ownCost" | "totalCost"> {
    const info = (fields.cost_info ?? {}) as JsonObject;
    const [read, evaluated] = [numberOf(info.read_cost), numberOf(info.eval_cost)];
    const own = numberOf(info.sort_cost) ?? (read === undefined ? undefined : read + (evaluated ?? 0));
    return { ownCost: own ?? numberOf(fields.cost), totalCost: own === undefined ? numberOf(info.query_cost) : undefined };
}

function tableOf(fields: JsonObject, inputs: ToldOperator[]): ToldOperator {
    const access = textOf(fields.access_type);
    // Real rows without a number of loops count as a single run.
    const runs = numberOf(fields.r_loops) ?? (fields.r_rows === undefined ? undefined : 1);
    const read = numberOf(fields.r_rows);
    // `r_rows` is taken per loop and before filtering: 50 rows in 4 loops with 10 % kept mean 200
    // rows read and 20 returned.
    const kept = (numberOf(fields.r_filtered) ?? 100) / 100;
    const filtered = numberOf(fields.filtered);
    // With 1,000 rows examined and `filtered` at 5, 50 rows are expected. Without `filtered`, only
    // the number read is known.
    const examined = numberOf(fields.rows ?? fields.rows_examined_per_scan);
    const table: ToldOperator = {
        kind: access ? (accessKinds[access] ?? "byIndex") : undefined,
        name: access ? `${access} access` : (textOf(fields.message) ?? "table"),
        on: textOf(fields.table_name),
        index: textOf(fields.key),
        rowsPerRun: examined === undefined || filtered === undefined ? undefined : (examined * filtered) / 100,
        readPerRun: examined,
        rows: read === undefined ? undefined : Math.round(read * (runs ?? 1) * kept),
        runs,
        ...timeOf(fields),
        ...costOf(fields),
        details: [
            ["Rows read, real", read === undefined ? undefined : Math.round(read * (runs ?? 1))],
            ["Rows read, expected in one run", examined],
            ...Object.entries(fields).filter(([field]) => !quiet.has(field)),
        ],
        inputs,
    };
    // A changed table carries a field named after the change. The change becomes an operator of
    // its own above the table, with the table's name and runs but no rows.
    const change = changes.find((name) => fields[name]);
    return change
        ? {
              kind: change === "replace" ? "insert" : change,
              name: change,
              on: table.on,
              runs: table.runs,
              inputs: [table],
          }
        : table;
}

function operatorOf(name: string, given: unknown, depth: number): ToldOperator {
    // An object and a list of objects are treated alike. The parts stay a list of pairs, since
    // several elements of a join can have the same name, such as `table`, and an object would keep
    // only the last.
    const parts = (Array.isArray(given) ? given : [given]).filter(isObject).flatMap(Object.entries) as [string, unknown][];
    // The elements of `query_specifications` are unpacked, so that each part of a union becomes a
    // direct input.
    const inputs = parts
        .filter(isOperator)
        .flatMap((part) => (part[0] === unionParts ? (part[1] as JsonObject[]).filter(isObject).flatMap(Object.entries) : [part]))
        .map(([below, value]) => operatorOf(below as string, value, nextDepth(depth)));
    // Descriptions such as `cost_info` remain among the fields, where `costOf` looks for them.
    const fields = Object.fromEntries(parts.filter((part) => !isOperator(part)));
    if (name === "table") {
        return tableOf(fields, inputs);
    }
    // The outermost block has to stay, even with one input, because `readMysqlBlocks` takes the
    // statement's time from it.
    if (depth > 0 && wrappers.has(name) && inputs.length === 1) {
        return inputs[0]!;
    }
    // Counted per loop and multiplied below: 10 rows in 3 loops become 30.
    const rows = numberOf(fields.r_output_rows ?? fields.r_rows);
    const runs = numberOf(fields.r_loops);
    const sorted = name === "filesort" ? (parts.find(([part]) => part === "table")?.[1] as JsonObject | undefined) : undefined;
    // If the sort took 12 ms and its table reports 5 ms, the table gets 5 ms and the sort the
    // remaining 7 ms.
    const reading = sorted && numberOf(sorted.r_table_time_ms);
    if (reading !== undefined) {
        // A sort that reads its table itself includes the reading in its time, and the table includes the sorting.
        inputs[0]!.ownTime = reading;
    }
    const last = inputs.at(-1);
    const isBlockJoin = name === "block-nl-join";
    // The hashed types are BNLH and BKAH, the others BNL and BKA.
    const isHashed = textOf(fields.join_type)?.endsWith("H");
    return {
        kind: depth === 0 ? "result" : isBlockJoin ? (isHashed ? "hashJoin" : "loopJoin") : kinds[name],
        name: name.replaceAll("_", " "),
        on: textOf(fields.sort_key ?? fields.table_name ?? (isBlockJoin ? fields.attached_condition : undefined)),
        // A join returns the rows of its last table.
        rows: rows === undefined ? (name === "nested_loop" ? last?.rows : undefined) : Math.round(rows * (runs ?? 1)),
        runs,
        ...(reading === undefined ? timeOf(fields) : { ownTime: Math.max(0, (numberOf(fields.r_total_time_ms) ?? 0) - reading) }),
        ...costOf(fields),
        details: Object.entries(fields),
        inputs,
    };
}

/**
 * One measured figure anywhere is enough, because outer blocks may have none. A zero counts as
 * measured.
 */
const isMeasured = ({ rows, runs, inputs }: ToldOperator): boolean => rows !== undefined || runs !== undefined || inputs.some(isMeasured);

export function readMysqlBlocks(document: JsonObject): ToldPlan {
    const { query_block: block, query_optimization: optimization } = document;
    const whole = operatorOf("query_block", block, 0);
    const isReal = isMeasured(whole);
    // A block with a single input adds nothing to the picture, so that input becomes the root. The
    // block's time is still passed on as `time`.
    const root = whole.inputs.length === 1 ? whole.inputs[0]! : whole;
    return {
        root,
        isReal,
        time: whole.totalTime,
        details: [["Planning time (ms)", (optimization as JsonObject | undefined)?.r_total_time_ms]],
    };
}

// The second version of MySQL's format is already a tree of operators, and its text form is the same tree.

const treeKinds: [begins: RegExp, kind: OperatorKind][] = [
    [/^(?:Covering )?index (?:lookup|range scan)|^Single-row (?:covering )?index lookup|^Multi-range index|^Constant row/i, "byIndex"],
    [/^(?:Covering )?index scan/i, "wholeIndex"],
    [/^Table scan/i, "wholeTable"],
    [/hash (?:\w+ )?join|^Hash (?:anti|semi)join/i, "hashJoin"],
    [/^Nested loop/i, "loopJoin"],
    [/^Hash$/i, "hash"],
    [/^Sort/i, "sort"],
    [/^Filter/i, "filter"],
    [/^Limit/i, "limit"],
    [/^(?:Group )?aggregate|^Aggregate using/i, "group"],
    [/^Remove duplicate|deduplicat/i, "distinct"],
    [/^Window/i, "window"],
    [/^(?:Append|Union)/i, "union"],
    [/materialize|^Temporary table|^Stream results/i, "keep"],
    [/^Select #/i, "subquery"],
    [/^Update/i, "update"],
    [/^Delete/i, "delete"],
    [/^(?:Insert|Replace)/i, "insert"],
];

function wordsOf(operation: string): Pick<ToldOperator, "kind" | "on" | "index" | "name"> {
    // "Index lookup on t1 using idx (a=1)" gives the table `t1` and the index `idx`.
    const [, table] = /\bon ((?:`[^`]+`|<[^>]+>|[^\s()]+))/.exec(operation) ?? [];
    // Counts only if a table was found too. Otherwise "Aggregate using temporary table" would
    // yield an index named `temporary`.
    const [, index] = /\busing ([^\s()]+)/.exec(operation) ?? [];
    // "Sort: a DESC" gives `a DESC`, and "Inner hash join (t1.a = t2.b)" gives the condition in
    // the parentheses. Because the pattern must reach the end of the text, parentheses inside the
    // condition don't cut it short.
    const [, rest, condition] = /^(?:(?:Sort|Filter|Limit)[^:]*:\s*(.*)|[^(:]*join[^(]*\((.*?)\)(?:, extra .*)?)$/is.exec(operation) ?? [];
    return {
        kind: treeKinds.find(([begins]) => begins.test(operation))?.[1],
        on: table ?? rest ?? condition,
        index: table && index,
        name: operation,
    };
}

function treeOperator(node: JsonObject, depth: number): ToldOperator {
    // Whatever isn't taken out here appears among the details.
    const { inputs, operation, estimated_rows, estimated_total_cost, actual_rows, actual_loops, actual_last_row_ms, ...more } = node;
    const runs = numberOf(actual_loops);
    // The figures are those of an average loop: 2.5 rows in 4 loops are 10 rows. Without a number
    // of loops the result is undefined, so an estimate doesn't look like a run that returned
    // nothing.
    const times = (value: unknown): number | undefined => (runs === undefined ? undefined : (numberOf(value) ?? 0) * runs);
    // Separate fields for the table and index take precedence over these words. Nodes made from
    // text have no such fields and depend on the words alone.
    const told = wordsOf(textOf(operation) ?? "");
    return {
        ...told,
        on: textOf(node.table_name) ?? told.on,
        index: textOf(node.index_name) ?? told.index,
        rowsPerRun: numberOf(estimated_rows),
        rows: times(actual_rows),
        runs,
        totalTime: times(actual_last_row_ms),
        totalCost: numberOf(estimated_total_cost),
        details: Object.entries(more),
        inputs: (Array.isArray(inputs) ? inputs : []).filter(isObject).map((input) => treeOperator(input, nextDepth(depth))),
    };
}

export function readMysqlTree(document: JsonObject): ToldPlan {
    const root = foldParts(treeOperator(isObject(document.query_plan) ? document.query_plan : document, 0));
    // Costs of inputs are for one run here, so `finishPlan` multiplies them by the expected
    // repetitions, for example below a nested loop.
    return { root, isReal: root.runs !== undefined, costPerRun: true, details: [["As the server reads it", document.query]] };
}

const figure = String.raw`([\d.e+-]+)`;
/**
 * The cost can be a range: of `cost=0.3..12.5` the second figure is used, of `cost=12.5` the only
 * one.
 */
const costs = new RegExp(String.raw`\(cost=${figure}(?:\.\.${figure})? rows=${figure}\)`);
const reals = new RegExp(String.raw`\(actual time=${figure}\.\.${figure} rows=${figure} loops=(\d+)\)`);

/** Reads the output of FORMAT=TREE and EXPLAIN ANALYZE: each line is an operator, and its indentation shows which one it is an input of. */
export function readMysqlTreeText(text: string): ToldPlan {
    const root: JsonObject & { inputs: JsonObject[] } = { inputs: [] };
    const open: [indent: number, node: JsonObject & { inputs: JsonObject[] }][] = [[-1, root]];
    // An operation can continue over several lines. The lookahead adds lines to it until one
    // begins with an arrow.
    for (const [, blanks, operation = ""] of text.matchAll(/^( *)-> (.*(?:\n(?! *->).*)*)/gm)) {
        const [, first, last, rows] = costs.exec(operation) ?? [];
        // Of `actual time=0.05..1.2 rows=3 loops=2` the 1.2 is kept, and `treeOperator` makes it
        // 2.4 ms and 6 rows.
        const [, , time, realRows, loops] = reals.exec(operation) ?? [];
        // An operator marked as never executed gets 0 loops instead of none, so it is known to
        // have had no run and its estimate isn't judged.
        const node = {
            operation: operation.split(/\s+\((?:cost=|actual time=|never executed)/, 1)[0],
            estimated_rows: rows,
            estimated_total_cost: last ?? first,
            actual_rows: realRows,
            actual_loops: loops ?? (operation.includes("(never executed)") ? 0 : undefined),
            actual_last_row_ms: time,
            inputs: [],
        };
        // Closes the operators that are indented as far or further, which leaves the parent on
        // top. With indents of 0, 4 and 4, the third line closes the second and becomes its
        // sibling. The root's indent of -1 is less than that of a line, so the list doesn't run
        // empty.
        while (open.at(-1)![0] >= blanks!.length) {
            open.pop();
        }
        open.at(-1)![1].inputs.push(node);
        open.push([blanks!.length, node]);
    }
    // A single outermost line is the root itself. Otherwise an operator named "Statement" holds
    // the lines together.
    return readMysqlTree(root.inputs.length === 1 ? root.inputs[0]! : { ...root, operation: "Statement" });
}
