import { quoteIdentifier } from "../identifierQuoting.ts";

export interface ScriptTemplateInput {
    schema: string;
    tableName: string;
    /** Columns in table order. */
    metadata?: { columns: readonly { name: string; isPrimaryKey: boolean; isIdentity: boolean }[] };
}

/** A template shows how to go on; the user adds further columns. */
const maxAssignments = 3;

const targetOf = ({ schema, tableName }: ScriptTemplateInput): string => `${quoteIdentifier(schema)}.${quoteIdentifier(tableName)}`;
const placeholderFor = ({ name }: { name: string }): string => `${quoteIdentifier(name)} = <value>`;

function whereClause({ metadata }: ScriptTemplateInput): string {
    const keys = metadata?.columns.filter(({ isPrimaryKey }) => isPrimaryKey) ?? [];
    return `WHERE ${keys.map(placeholderFor).join(" AND ") || "<search_condition>"};`;
}

/** An UPDATE with values and condition left for the user to fill in. */
export function updateScriptTemplate(input: ScriptTemplateInput): string {
    const columns = input.metadata?.columns ?? [];
    const assignments = columns.filter(({ isPrimaryKey, isIdentity }) => !isPrimaryKey && !isIdentity).slice(0, maxAssignments);
    const set =
        columns.length === 0
            ? ["SET column1 = value1,", "    column2 = value2"]
            : ["SET", assignments.map((column) => `    ${placeholderFor(column)}`).join(",\n")];
    return [`UPDATE ${targetOf(input)}`, ...set, whereClause(input)].join("\n");
}

export const deleteScriptTemplate = (input: ScriptTemplateInput): string => `DELETE FROM ${targetOf(input)}\n${whereClause(input)}`;
