/*
 * Turns a plan in one of several servers' formats into one `StatementPlan` for each statement.
 * `readPlan` checks the length, and `toldPlans` chooses a reader by how the text begins. JSON is
 * shared by several servers, so `readJson` chooses once more by the keys of each object. What the
 * readers tell goes through `finishPlan`. A text that no reader takes gives an empty list, which
 * `readPlan` turns into a `PlanProblem`.
 */
import { finishPlan, type ToldPlan } from "./finishPlan.ts";
import { isObject, type JsonObject } from "./forms/json.ts";
import { readMysqlBlocks, readMysqlTree, readMysqlTreeText } from "./forms/mysqlJson.ts";
import { readOraclePlanTable } from "./forms/oraclePlanTable.ts";
import { readPgsqlJson } from "./forms/pgsqlJson.ts";
import { readShowplanXml } from "./forms/showplanXml.ts";
import { readSqliteQueryPlan } from "./forms/sqliteQueryPlan.ts";
import { longestPlan, PlanProblem, type StatementPlan } from "./plan.ts";

const unknown =
    "This isn't an execution plan that Pelquin can read: SQL Server's XML, the JSON of PostgreSQL, MySQL or MariaDB, MySQL's tree, or SQLite's lines.";

function parsed(text: string): unknown {
    try {
        // 64-bit numbers would be rounded.
        return JSON.parse(text.replaceAll(/("Query Identifier": *)(-?\d+)/g, '$1"$2"'));
    } catch (error) {
        // Deep nesting can exhaust the stack, which isn't a `SyntaxError`.
        throw new PlanProblem(
            error instanceof SyntaxError
                ? `The plan looks like JSON, but isn't valid: ${error.message}.`
                : "The plan is nested too deeply to be read.",
        );
    }
}

function readJson(text: string): ToldPlan[] {
    const document = parsed(text);
    // A single object is treated like a list of one, and entries that aren't objects are dropped.
    const all = (Array.isArray(document) ? document : [document]).filter(isObject);
    return all.flatMap((plan: JsonObject) => {
        if (isObject(plan.Plan)) {
            return readPgsqlJson(plan);
        }
        if (isObject(plan.query_block)) {
            return readMysqlBlocks(plan);
        }
        if (isObject(plan.query_plan) || typeof plan.operation === "string") {
            return readMysqlTree(plan);
        }
        // If a condition fails, `false` becomes an empty list, so `{"a":1}` adds no plan.
        return (Array.isArray(plan.plan_table) && plan.plan_table.every(isObject) && readOraclePlanTable(plan)) || [];
    });
}

function toldPlans(text: string): ToldPlan[] {
    switch (true) {
        case text.startsWith("<"):
            return readShowplanXml(text);
        case /^[[{]/.test(text):
            return readJson(text);
        case text.startsWith("-> "):
            return [readMysqlTreeText(text)];
        case text.startsWith("QUERY PLAN"):
            return [readSqliteQueryPlan(text)];
        default:
            return [];
    }
}

/** Reads a plan in the server's own format: one for each statement. Throws a `PlanProblem`. */
export function readPlan(text: string): StatementPlan[] {
    if (text.length > longestPlan) {
        throw new PlanProblem(
            `The plan has ${text.length.toLocaleString("en")} characters. Up to ${longestPlan.toLocaleString("en")} can be read.`,
        );
    }
    const plans = toldPlans(text.trimStart().replace(/^\uFEFF/, "")).map(finishPlan);
    // An XML plan can be well-formed and still have no operators, so it gets a reason of its own.
    if (plans.length === 0) {
        throw new PlanProblem(text.includes("<ShowPlanXML") ? "None of the statements in this plan has operators." : unknown);
    }
    return plans;
}
