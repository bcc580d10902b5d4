/*
 * Records table variables with their columns and constraints, from DECLARE statements and from the
 * RETURNS clause of functions. Both collectors build the same kind of record and share shapeOf for
 * the table's contents; they differ in the declared range and in where the name becomes visible. A
 * declaration that lacks its name or table adds nothing to the caller's list.
 */
import type { ParserRuleContext } from "antlr4ng";
import {
    Id_Context,
    type Column_constraintContext,
    type Column_def_table_constraintContext,
    type Column_definitionContext,
    type Create_or_alter_functionContext,
    type Declare_statementContext,
    type Materialized_column_definitionContext,
    type Table_constraintContext,
    type Table_type_definitionContext,
    type Table_type_indicesContext,
} from "../../../grammars/tsql/generated/TSqlParser.ts";
import type { TableColumn, TableConstraintSpan, TableVariableDeclRecord } from "./records.ts";
import { scopeEndOf, visibleAfter, type ScopeEnds } from "./scope.ts";
import { nodeText, rangeFromOffsets, ruleSpan, tokenText, type Source } from "./tree.ts";

/** DECLARE @name TABLE (...) */
export function collectTableVariableDecl(
    statement: Declare_statementContext,
    source: Source,
    found: TableVariableDeclRecord[],
    scopes: ScopeEnds,
): void {
    const table = statement.table_type_definition();
    const name = tokenText(source, statement.LOCAL_ID()?.symbol);
    const declRange = ruleSpan(source, statement);
    // Each DECLARE statement of the batch comes through here, so those without a table definition
    // have to drop out.
    if (table && name && declRange) {
        const visibleAt = visibleAfter(declRange, scopes);
        found.push({ kind: "table-variable-decl", name, declRange, visibleAt, ...shapeOf(table, source) });
    }
}

/** RETURNS @name TABLE (...): visible in the complete function, even before the declaration. */
export function collectReturnsTableDecl(
    definition: Create_or_alter_functionContext,
    source: Source,
    found: TableVariableDeclRecord[],
    scopes: ScopeEnds,
): void {
    // Functions that return something else lack this body; the optional chaining then leaves table
    // and name empty, and nothing is recorded.
    const body = definition.func_body_returns_table();
    const table = body?.table_type_definition();
    const name = tokenText(source, body?.LOCAL_ID()?.symbol);
    // Covers the table definition alone, without the name before it. The range of the whole
    // function serves only for visibility.
    const declRange = table && ruleSpan(source, table);
    const statement = ruleSpan(source, definition);
    if (table && name && declRange && statement) {
        // With a function from 0 to 200 and scope ends at 0, 200 and 500, the variable is visible
        // from 0 to 200. If its END is missing, 200 is no scope end and visibility goes on to 500.
        const visibleAt = rangeFromOffsets(statement.startOffset, scopeEndOf(statement, scopes));
        found.push({ kind: "table-variable-decl", name, declRange, visibleAt, ...shapeOf(table, source) });
    }
}

function shapeOf(table: Table_type_definitionContext, source: Source): Pick<TableVariableDeclRecord, "columns" | "constraints"> {
    const columns = partsOf(table).flatMap((part) => {
        const column = part.column_definition();
        const computed = part.materialized_column_definition();
        // A part that is no column, such as a table constraint, gives an empty list, which flatMap
        // removes.
        return column ? buildColumnRecord(column, source) : computed ? buildComputedColumnRecord(computed, source) : [];
    });
    const constraints = collectTableConstraints(table, source);
    // Spreading false adds no key, so a table without constraints has no constraints property at
    // all rather than an empty list.
    return { columns, ...(constraints.length > 0 && { constraints }) };
}

/** Columns and constraints up to the first index. The list can be missing while the table is being typed. */
const partsOf = (table: Table_type_definitionContext): Column_def_table_constraintContext[] =>
    table.column_def_table_constraints()?.column_def_table_constraint() ?? [];

function buildColumnRecord(column: Column_definitionContext, source: Source): TableColumn {
    const type = column.data_type();
    // The first identifier among the column's children is its name. While the type is still
    // missing, typeText is left out.
    return { name: nodeText(source, column.getRuleContext(0, Id_Context)), ...(type && { typeText: nodeText(source, type) }) };
}

const buildComputedColumnRecord = (column: Materialized_column_definitionContext, source: Source): TableColumn => ({
    name: nodeText(source, column.getRuleContext(0, Id_Context)),
});

/** The table's own constraints, then those of its columns, then its indexes. */
function collectTableConstraints(table: Table_type_definitionContext, source: Source): TableConstraintSpan[] {
    const found: TableConstraintSpan[] = [];
    // Drops nodes without a range and those whose kind is undefined, so callers can pass on the
    // result of columnConstraintKind unchecked.
    const add = (kind: TableConstraintSpan["kind"] | undefined, node: ParserRuleContext): void => {
        const range = ruleSpan(source, node);
        if (kind && range) {
            found.push({ kind, range });
        }
    };
    // Separate passes set the order: "a INT PRIMARY KEY, CHECK (a > 0)" yields the check first and
    // the key second, against their order in the text.
    for (const part of partsOf(table)) {
        const constraint = part.table_constraint();
        if (constraint) {
            add(tableConstraintKind(constraint), constraint);
        }
    }
    for (const element of partsOf(table).flatMap((part) => part.column_definition()?.column_definition_element() ?? [])) {
        const constraint = element.column_constraint();
        if (constraint) {
            add(columnConstraintKind(constraint), constraint);
        }
    }
    // partsOf stops at the first index, so what the parser files under indexes is reached only
    // here.
    for (const index of table.table_type_indices()) {
        add(tableIndexKind(index), index);
    }
    return found;
}

/**
 * Tests for the keyword that marks each kind. What has none of them counts as a check, so a new
 * kind needs its own test before that fallback.
 */
function tableConstraintKind(constraint: Table_constraintContext): TableConstraintSpan["kind"] {
    return constraint.PRIMARY()
        ? "pk"
        : constraint.UNIQUE()
          ? "unique"
          : constraint.FOREIGN()
            ? "fk"
            : constraint.CONNECTION()
              ? "connection"
              : constraint.DEFAULT()
                ? "default"
                : "check";
}

/** Undefined for NULL, NOT NULL and references. */
function columnConstraintKind(constraint: Column_constraintContext): "pk" | "unique" | "check" | undefined {
    return constraint.PRIMARY() ? "pk" : constraint.UNIQUE() ? "unique" : constraint.check_constraint() ? "check" : undefined;
}

/**
 * These nodes can also be keys, unique constraints or checks, hence the tests before the plain
 * "index".
 */
function tableIndexKind(index: Table_type_indicesContext): TableConstraintSpan["kind"] {
    return index.PRIMARY() ? "pk" : index.UNIQUE() ? "unique" : index.CHECK() ? "check" : "index";
}
