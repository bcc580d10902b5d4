import type { EngineId } from "../../language/engines.ts";
import { QueryNames } from "../../language/completion/queryNames.ts";
import { wordsIn } from "../../language/reader/index.ts";
import type { StatementPlan } from "./plan.ts";

/** In UTF-16 units. In longer statements, aliases aren't replaced. */
const longest = 100_000;

/** Servers that only name a table by its alias, recognised by how their plans begin. */
const forms: [begins: RegExp, engine: EngineId][] = [
    [/^QUERY PLAN/, "sqlite"],
    [/^(?:-> |\{\s*"(?:query_block|query_optimization|query_plan|query)")/, "mysql"],
];

/** The table for each alias in a statement; undefined if the alias is used for several tables. */
function tablesIn(text: string, engine: EngineId): Map<string, string | undefined> {
    const words = wordsIn(text, engine);
    const names = new QueryNames(text, words);
    const tables = new Map<string, string | undefined>();
    for (const { kind, key, end } of words) {
        if (kind === "word" && (key === "FROM" || key === "UPDATE")) {
            for (const { name, table } of names.sourcesAt(end + 1).flat()) {
                const own = table?.at(-1);
                const alias = name.toLowerCase();
                tables.set(alias, !tables.has(alias) || tables.get(alias) === own ? own : undefined);
            }
        }
    }
    return tables;
}

/** Replaces aliases with table names if the server only returned the aliases. */
export function nameTables(plan: StatementPlan, raw: string): void {
    const { text = "", operators } = plan;
    const engine = forms.find(([begins]) => begins.test(raw.trimStart()))?.[1];
    if (!engine || text === "" || text.length > longest) {
        return;
    }
    const tables = tablesIn(text, engine);
    for (const operator of operators) {
        const table = operator.on && tables.get(operator.on.toLowerCase());
        if (table && table !== operator.on && (operator.kind === "byIndex" || operator.kind?.startsWith("whole"))) {
            operator.details.unshift(["Called", operator.on!]);
            operator.on = table;
        }
    }
}
