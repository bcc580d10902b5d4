import type { EngineId } from "../../language/engines.ts";
import { quotedName } from "../../language/sqlNames.ts";

export interface ScriptTemplateInput {
    /** MySQL takes what stands in double quotes for a text, and a condition on texts may hold for every row. */
    engine?: EngineId;
    /** Empty where the engine has none. */
    schema: string;
    tableName: string;
    /** Columns in table order. */
    metadata?: { columns: readonly { name: string; isPrimaryKey: boolean; isIdentity: boolean }[] };
}

/** A template shows how to go on; the user adds further columns. */
const maxAssignments = 3;

/** All other engines take double quotes. */
const quoted = ({ engine }: ScriptTemplateInput, name: string): string => quotedName(engine === "mysql" ? "mysql" : "pgsql", name);

const targetOf = (input: ScriptTemplateInput): string =>
    [input.schema, input.tableName]
        .filter((name) => name !== "")
        .map((name) => quoted(input, name))
        .join(".");

const placeholdersFor = (input: ScriptTemplateInput, columns: readonly { name: string }[]): string[] =>
    columns.map(({ name }) => `${quoted(input, name)} = <value>`);

function whereClause(input: ScriptTemplateInput): string {
    const keys = input.metadata?.columns.filter(({ isPrimaryKey }) => isPrimaryKey) ?? [];
    return `WHERE ${placeholdersFor(input, keys).join(" AND ") || "<search_condition>"};`;
}

/** An UPDATE with values and condition left for the user to fill in. */
export function updateScriptTemplate(input: ScriptTemplateInput): string {
    const columns = input.metadata?.columns ?? [];
    const assignments = columns.filter(({ isPrimaryKey, isIdentity }) => !isPrimaryKey && !isIdentity).slice(0, maxAssignments);
    const set =
        columns.length === 0
            ? ["SET column1 = value1,", "    column2 = value2"]
            : [
                  "SET",
                  placeholdersFor(input, assignments)
                      .map((text) => `    ${text}`)
                      .join(",\n"),
              ];
    return [`UPDATE ${targetOf(input)}`, ...set, whereClause(input)].join("\n");
}

export const deleteScriptTemplate = (input: ScriptTemplateInput): string => `DELETE FROM ${targetOf(input)}\n${whereClause(input)}`;
