/*
 * Collects the variables, cursors and table variables of a batch from its syntax tree. For each
 * kind of statement it finds all nodes and hands them to a collector, which appends to the lists
 * shared through one result. declarationsAt later narrows that result to a position.
 */
import {
    Create_or_alter_functionContext,
    Declare_cursorContext,
    Declare_statementContext,
    Set_statementContext,
    type Tsql_fileContext,
} from "../../../grammars/tsql/generated/TSqlParser.ts";
import { collectCursorDecl } from "./cursors.ts";
import type { ScopedDeclarations } from "./records.ts";
import { scopeEndsOf } from "./scope.ts";
import { collectReturnsTableDecl, collectTableVariableDecl } from "./tables.ts";
import { findAllDescendantRules, type Source } from "./tree.ts";
import { collectVariableDecls } from "./variables.ts";

export { declarationsAt } from "./scope.ts";

/** All declarations of a batch, in the order of its text. */
export function declarationsIn(tree: Tsql_fileContext, source: Source): ScopedDeclarations {
    const found: ScopedDeclarations = { variables: [], cursors: [], tableVariables: [] };
    // Worked out once and first, since each collector needs the scope ends to tell how far a
    // declaration is visible.
    const scopes = scopeEndsOf(tree, source);
    for (const definition of findAllDescendantRules(tree, Create_or_alter_functionContext)) {
        collectReturnsTableDecl(definition, source, found.tableVariables, scopes);
    }
    for (const statement of findAllDescendantRules(tree, Declare_statementContext)) {
        collectVariableDecls(statement, source, found.variables, scopes);
        collectTableVariableDecl(statement, source, found.tableVariables, scopes);
    }
    // DECLARE nodes come before SET nodes here; declarationsAt goes by offsets, not by places in
    // the list.
    for (const statement of [
        ...findAllDescendantRules(tree, Declare_cursorContext),
        ...findAllDescendantRules(tree, Set_statementContext),
    ]) {
        collectCursorDecl(statement, source, found.cursors, scopes);
    }
    return found;
}
