import type { EngineId } from "../../language/engines.ts";
import { quotedName } from "../../language/sqlNames.ts";

export interface ScriptTemplateInput {
    /** MySQL treats text in double quotes as a string, and a condition that compares strings may be true for every row. */
    engine?: EngineId;
    /** Empty if the engine has no schemas. */
    schema: string;
    tableName: string;
    /** Columns in table order. */
    metadata?: { columns: readonly { name: string; isPrimaryKey: boolean; isIdentity: boolean }[] };
}

/** The template only shows the pattern. The user adds further columns. */
const maxAssignments = 3;

/** All other engines accept double quotes. */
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

/** Returns an UPDATE statement whose values and condition the user fills in. */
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
