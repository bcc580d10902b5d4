/*
 * Turns the tree that SQLite's shell draws for a query plan into a tree of operators. The text is
 * first nested into lines by its indentation, then each level becomes operators, with the nested
 * lines as their inputs. Several tables on one level go under a nested loop join, and a sort,
 * grouping or removal of duplicates goes above whatever came before it on its level.
 */
import type { ToldOperator, ToldPlan } from "../finishPlan.ts";
import type { OperatorKind } from "../operatorKinds.ts";
import { nextDepth } from "./json.ts";

interface Line {
    text: string;
    below: Line[];
}

/** How to read an operator from a line. The first matching pattern is used. */
const forms: [form: RegExp, kind: OperatorKind][] = [
    [/^SCAN (?:TABLE )?(?<on>.+?) USING (?:COVERING )?INDEX (?<index>\S+)/, "wholeIndex"],
    [/^SCAN \d+ CONSTANT ROWS?/, "read"],
    [/^SCAN (?:TABLE )?(?<on>\S+)/, "wholeTable"],
    [/^SEARCH (?:TABLE )?(?<on>.+?) USING (?:AUTOMATIC )?(?:PARTIAL )?(?:COVERING )?INDEX (?<index>\S+)/, "byIndex"],
    [/^SEARCH (?:TABLE )?(?<on>\S+) USING (?<index>INTEGER PRIMARY KEY)/, "byIndex"],
    [/^SEARCH (?:TABLE )?(?<on>\S+)/, "byIndex"],
    [/^USE TEMP B-TREE FOR (?:.*)ORDER BY/, "sort"],
    [/^USE TEMP B-TREE FOR GROUP BY/, "group"],
    [/^USE TEMP B-TREE FOR/, "distinct"],
    [/^(?:CO-ROUTINE|MATERIALIZE) (?<on>.+)/, "subquery"],
    [/SUBQUERY/, "subquery"],
    [/^(?:COMPOUND QUERY|UNION|MERGE|INTERSECT|EXCEPT|MULTI-INDEX OR)/, "union"],
];

const isWork = ({ kind }: ToldOperator): boolean => kind === "sort" || kind === "group" || kind === "distinct";
const isTable = ({ kind }: ToldOperator): boolean => kind === "wholeTable" || kind === "wholeIndex" || kind === "byIndex";

/** Tables on the same level are a nested loop, in that order. A sort or a grouping takes everything before it as its input. */
function joined(lines: Line[], depth: number): ToldOperator[] {
    let inputs: ToldOperator[] = [];
    for (const { text, below } of lines) {
        const [form, kind] = forms.find(([fits]) => fits.test(text)) ?? [];
        // The patterns have no g flag, so the test above leaves no position behind and exec starts
        // at the beginning again. A line that fits no pattern keeps an undefined kind and is shown
        // by its text.
        const { on, index } = form?.exec(text)?.groups ?? {};
        const operator: ToldOperator = { kind, name: text, on, index, inputs: joined(below, nextDepth(depth)) };
        if (text.includes("AUTOMATIC")) {
            operator.warnings = [`SQLite builds an index of ${on ?? "the table"} just for this statement, each time it runs.`];
        }
        if (isWork(operator)) {
            // Replaces the inputs from the nested lines. SCAN a, SEARCH b, USE TEMP B-TREE FOR
            // ORDER BY gives a sort over a join of a and b, and later lines find just the sort in
            // the list.
            operator.inputs = inOne(inputs);
            inputs = [operator];
        } else {
            inputs.push(operator);
        }
    }
    return inOne(inputs);
}

function inOne(inputs: ToldOperator[]): ToldOperator[] {
    const tables = inputs.filter(isTable);
    // The order of the tables is kept, but other operators, such as subqueries, move behind the
    // join.
    return tables.length > 1
        ? [{ kind: "loopJoin", name: "Tables in their order", inputs: tables }, ...inputs.filter((input) => !isTable(input))]
        : inputs;
}

/** Reads a plan as SQLite's shell draws it: three characters for each level. */
export function readSqliteQueryPlan(text: string): ToldPlan {
    const root: Line = { text: "QUERY PLAN", below: [] };
    const open: Line[] = [root];
    for (const [, before, detail = ""] of text.matchAll(/^((?:\| {2}| {3})*)[|`]--(.*)$/gm)) {
        const line: Line = { text: detail.trimEnd(), below: [] };
        // Closes finished branches. An indentation of three characters gives 3 / 3 + 1 = 2, so the
        // root and its latest child stay open, and the line goes below that child.
        open.length = Math.min(open.length, before!.length / 3 + 1);
        open.at(-1)!.below.push(line);
        open.push(line);
    }
    const inputs = joined(root.below, 0);
    return { root: inputs.length === 1 ? inputs[0]! : { kind: "result", name: root.text, inputs }, isReal: false };
}
