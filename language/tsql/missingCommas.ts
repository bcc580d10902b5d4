/*
 * Walks the column lists in a parse tree and reports each column definition that directly follows
 * another item, with only a line break to part them. The result marks the name of the later
 * column.
 */
import type { ParserRuleContext } from "antlr4ng";
import {
    Column_def_table_constraintContext,
    Column_def_table_constraintsContext,
    Id_Context,
} from "../../grammars/tsql/generated/TSqlParser.ts";
import type { Mistake } from "../checks/statementErrors.ts";
import { findAllDescendantRules, ruleSpan, type Source } from "./declarations/tree.ts";

/** Finds columns of a new table that begin a line without a comma before them. The grammar doesn't require the comma. */
export function missingCommas(tree: ParserRuleContext, source: Source): Mistake[] {
    // A text without the word "table" is done here, which spares the walk through the tree.
    if (!/\btable\b/i.test(source.text)) {
        return [];
    }
    return findAllDescendantRules(tree, Column_def_table_constraintsContext).flatMap(({ children }) =>
        children.flatMap((child, index) => {
            // Undefined for the first child, which then fails the instanceof test. A comma in
            // between is a child too, so properly separated items never pair up.
            const before = children[index - 1];
            if (!(child instanceof Column_def_table_constraintContext) || !(before instanceof Column_def_table_constraintContext)) {
                return [];
            }
            const name = child.column_definition()?.getRuleContext(0, Id_Context);
            const own = name && ruleSpan(source, name);
            const last = ruleSpan(source, before);
            // In `a INT\nb INT` the slice is "\n" and b is reported; `a INT b INT` on one line
            // isn't.
            if (!own || !last || !source.text.slice(last.endOffset, own.startOffset).includes("\n")) {
                return [];
            }
            const { startOffset: start, endOffset: end } = own;
            return [{ message: `Unexpected '${source.text.slice(start, end)}'; expected ','.`, start, end }];
        }),
    );
}
