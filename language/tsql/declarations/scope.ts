import type { ParserRuleContext } from "antlr4ng";
import { Batch_level_statementContext, type Create_or_alter_functionContext } from "../../../grammars/tsql/generated/TSqlParser.ts";
import type { OffsetRange, ScopedDeclarations } from "./records.ts";
import { findAllDescendantRules, rangeFromOffsets, ruleSpan, type Source } from "./tree.ts";

/** The offsets in a batch at which variables go out of scope, in ascending order. The end of the batch is the last one. */
export type ScopeEnds = readonly number[];

/**
 * Variables end with their module; blocks don't limit them. Procedures and triggers go on to the next module, even if an incomplete
 * statement keeps the parser from seeing their complete body.
 */
export function scopeEndsOf(tree: ParserRuleContext, source: Source): ScopeEnds {
    const ends = findAllDescendantRules(tree, Batch_level_statementContext).flatMap((module) => {
        const span = ruleSpan(source, module);
        const definition = module.create_or_alter_function();
        return span ? [span.startOffset, ...(definition && isWhole(definition) ? [span.endOffset] : [])] : [];
    });
    return [...ends, source.text.length];
}

function isWhole(definition: Create_or_alter_functionContext): boolean {
    const end = (definition.func_body_returns_scalar() ?? definition.func_body_returns_table())?.END();
    // The parser makes up missing tokens, and those have no index.
    return (end?.symbol.tokenIndex ?? -1) >= 0;
}

export const scopeEndOf = ({ endOffset }: OffsetRange, scopes: ScopeEnds): number => scopes.find((end) => end >= endOffset)!;

/** From the end of a declaration to the end of its scope. */
export const visibleAfter = (declRange: OffsetRange, scopes: ScopeEnds): OffsetRange =>
    rangeFromOffsets(declRange.endOffset, scopeEndOf(declRange, scopes));

/** The declarations visible at a position. Of several with the same name, the latest one applies. */
export function declarationsAt({ variables, cursors, tableVariables }: ScopedDeclarations, offset: number): ScopedDeclarations {
    return {
        variables: latestVisible(variables, offset),
        cursors: latestVisible(cursors, offset),
        tableVariables: latestVisible(tableVariables, offset),
    };
}

function latestVisible<Record extends { name: string; declRange: OffsetRange; visibleAt: OffsetRange }>(
    records: Record[],
    offset: number,
): Record[] {
    const latest = new Map<string, Record>();
    for (const record of records) {
        const { startOffset, endOffset } = record.visibleAt;
        const key = record.name.toLowerCase();
        const kept = latest.get(key);
        if (startOffset <= offset && offset <= endOffset && !(kept && kept.declRange.startOffset >= record.declRange.startOffset)) {
            latest.set(key, record);
        }
    }
    return [...latest.values()].toSorted((one, other) => one.declRange.startOffset - other.declRange.startOffset);
}
