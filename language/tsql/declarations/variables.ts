/*
 * Appends a record for each variable that a DECLARE statement names to the caller's list. All
 * records of one statement share one visible range, worked out from the span of the whole
 * statement, so no variable is in scope within its own DECLARE.
 */
import type { Declare_localContext, Declare_statementContext } from "../../../grammars/tsql/generated/TSqlParser.ts";
import type { OffsetRange, VariableDeclRecord } from "./records.ts";
import { visibleAfter, type ScopeEnds } from "./scope.ts";
import { nodeText, ruleSpan, tokenText, type Source } from "./tree.ts";

/** DECLARE @name type, or several of them. Table variables are handled elsewhere. */
export function collectVariableDecls(
    statement: Declare_statementContext,
    source: Source,
    found: VariableDeclRecord[],
    scopes: ScopeEnds,
): void {
    const declRange = ruleSpan(source, statement);
    if (!declRange) {
        return;
    }
    const visibleAt = visibleAfter(declRange, scopes);
    const locals = statement.declare_local();
    const name = tokenText(source, statement.LOCAL_ID()?.symbol);
    if (locals.length > 0) {
        // A local without a name or tokens gives undefined, which becomes an empty list here and
        // so adds nothing.
        found.push(...locals.flatMap((local) => buildVariableRecord(local, source, visibleAt) ?? []));
    } else if (name && !statement.table_type_definition()) {
        const type = statement.data_type() ?? statement.table_name() ?? statement.xml_type_definition();
        found.push({ kind: "variable-decl", name, typeText: nodeText(source, type), declRange, visibleAt });
    }
}

function buildVariableRecord(local: Declare_localContext, source: Source, visibleAt: OffsetRange): VariableDeclRecord | undefined {
    const name = tokenText(source, local.LOCAL_ID()?.symbol);
    const declRange = ruleSpan(source, local);
    return name && declRange
        ? { kind: "variable-decl", name, typeText: nodeText(source, local.data_type()), declRange, visibleAt }
        : undefined;
}
