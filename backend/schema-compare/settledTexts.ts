// PostgreSQL writes some texts otherwise once it has read its own ones again: `x in ('a', 'b')` comes back in two steps. The second
// text stays as it is, so both sides are brought there before they are compared.
import { pathInSql } from "../../language/sqlNames.ts";
import type { AskRows } from "../catalogQuery.ts";
import type { SchemaObject } from "../metaInfo/schemaModel.ts";
import { StatementError } from "../sessions/backendSession.ts";

interface Unsettled {
    /** As the model has it, alone or within `whole`. */
    text: string;
    whole?: string;
    query: string;
}

const view = "pelquin_settled";

/** What stands in a policy, a trigger or a rule for the server to decide. */
const conditions = /\b(?:using|with check|when|where)\s*(\((?:'(?:[^']|'')*'|[^'])*?\))(?=\s+(?:with check|execute|do)\b|$)/gi;

const expressionOf = (text: string, rows: string, whole?: string): Unsettled => ({
    text,
    query: `select (${text}) as settled${rows && ` from ${rows}`}`,
    ...(whole !== undefined && { whole }),
});

/** The texts of an object that the server has made of expressions, each with a query that has it in the same surroundings. */
function unsettledTexts(object: SchemaObject): Unsettled[] {
    const table = (name: string): string => pathInSql("pgsql", object.schema, name);
    switch (object.kind) {
        case "table": {
            const rows = `only ${table(object.name)}`;
            const inColumns = object.columns.flatMap(({ value }) => ("expression" in value ? [value.expression] : []));
            const inIndexes = object.indexes.flatMap(({ parts, options }) => [
                ...parts.filter(({ isExpression }) => isExpression).map(({ column }) => column),
                ...(options.where === undefined ? [] : [options.where]),
            ]);
            return [...object.checks.map(({ expression }) => expression), ...inColumns, ...inIndexes].map((text) =>
                expressionOf(text, rows),
            );
        }
        case "view":
        case "materialized view": {
            const { definition } = object;
            const query = definition.slice(definition.indexOf(" as\n") + 4);
            return [{ text: query, query, whole: definition }];
        }
        case "type": {
            const { body } = object;
            return body.form === "domain"
                ? body.checks.map(({ expression }) => expressionOf(expression, `(select null::${body.base} as value) d`))
                : [];
        }
        case "trigger":
        case "policy":
        case "rule": {
            const { definition, signature } = object;
            const rows = object.kind === "policy" ? table(signature) : `${table(signature)} old, ${table(signature)} new`;
            return [...definition.matchAll(conditions)].map(([, condition = ""]) => expressionOf(condition, rows, definition));
        }
        default:
            return [];
    }
}

async function settle(ask: AskRows, query: string): Promise<string | undefined> {
    try {
        // The text may come from the other server: with parameters it can't be more than one statement.
        await ask({ text: `create temp view ${view} as ${query}`, parameters: [] });
        const [[text] = []] = await ask({ text: `select pg_get_viewdef('pg_temp.${view}'::regclass); rollback to savepoint settling` });
        return String(text).trim().replace(/;$/, "");
    } catch (error) {
        if (!(error instanceof StatementError)) {
            throw error;
        }
        // It stays as it is where the login may make nothing, or the server is a copy that can't.
        await ask({ text: "rollback to savepoint settling" });
        return undefined;
    }
}

/**
 * What becomes of the texts of objects that differ from their partners, but for those that both have. Nothing of it stays in the
 * database, and no row is read.
 */
export async function settledTexts(
    ask: AskRows,
    pairs: readonly (readonly [own: SchemaObject, partner: SchemaObject])[],
): Promise<Map<string, string>> {
    const settled = new Map<string, string>();
    const unsettled = pairs.flatMap(([own, partner]) => {
        const others = new Set(unsettledTexts(partner).map(({ text }) => text));
        return unsettledTexts(own).filter(({ text }) => !others.has(text));
    });
    if (unsettled.length === 0) {
        return settled;
    }
    await ask({ text: "begin; savepoint settling" });
    try {
        for (const { text, whole, query } of unsettled) {
            const key = whole ?? text;
            const written = whole !== undefined || !settled.has(key) ? await settle(ask, query) : undefined;
            if (written !== undefined) {
                settled.set(
                    key,
                    (settled.get(key) ?? key).replace(text, () => written),
                );
            }
        }
    } finally {
        await ask({ text: "rollback" });
    }
    return settled;
}
