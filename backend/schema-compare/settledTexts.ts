// PostgreSQL writes some texts differently when it reads its own output again: `x in ('a', 'b')` changes once more. The second form is
// stable, so both sides are converted to it before they are compared.
import { pathInSql } from "../../language/sqlNames.ts";
import type { AskRows } from "../catalogQuery.ts";
import type { SchemaObject } from "../metaInfo/schemaModel.ts";
import { StatementError } from "../sessions/backendSession.ts";

interface Unsettled {
    /** The text as the model contains it, alone or within `whole`. */
    text: string;
    whole?: string;
    query: string;
}

const view = "pelquin_settled";

/** Finds the conditions in a policy, a trigger or a rule. */
const conditions = /\b(?:using|with check|when|where)\s*(\((?:'(?:[^']|'')*'|[^'])*?\))(?=\s+(?:with check|execute|do)\b|$)/gi;

const expressionOf = (text: string, rows: string, whole?: string): Unsettled => ({
    text,
    query: `select (${text}) as settled${rows && ` from ${rows}`}`,
    ...(whole !== undefined && { whole }),
});

/** The texts of an object that PostgreSQL generates from expressions, each with a query that contains it in the same context. */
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
        // The text may come from the other server. With parameters, it can't be more than one statement.
        await ask({ text: `create temp view ${view} as ${query}`, parameters: [] });
        const [[text] = []] = await ask({ text: `select pg_get_viewdef('pg_temp.${view}'::regclass); rollback to savepoint settling` });
        return String(text).trim().replace(/;$/, "");
    } catch (error) {
        if (!(error instanceof StatementError)) {
            throw error;
        }
        // The text stays as it is if the login may not create anything.
        await ask({ text: "rollback to savepoint settling" });
        return undefined;
    }
}

/**
 * Returns the stable form of texts in objects that differ from their partners. Texts that both have are skipped. Nothing remains in the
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
    try {
        await ask({ text: "begin read write; set local search_path = ''; set local lock_timeout = '5s'; savepoint settling" });
    } catch (error) {
        if (!(error instanceof StatementError)) {
            throw error;
        }
        // A read-only replica can't process any texts.
        return settled;
    }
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
