/*
 * Turns cursor declarations into records that hold the name, the options, the range of the query
 * and where the cursor is visible. The two kinds of statement keep name and query in different
 * places of the tree, which two helpers even out. Records are appended to the caller's list.
 */
import type { Token } from "antlr4ng";
import {
    Declare_cursorContext,
    type Declare_set_cursor_commonContext,
    type Set_statementContext,
} from "../../../grammars/tsql/generated/TSqlParser.ts";
import type { CursorDeclOptions, CursorDeclRecord, OffsetRange } from "./records.ts";
import { visibleAfter, type ScopeEnds } from "./scope.ts";
import { nodeText, ruleSpan, tokenText, type Source } from "./tree.ts";

type CursorStatement = Declare_cursorContext | Set_statementContext;

/** DECLARE name CURSOR FOR query, and SET @name = CURSOR FOR query, which assigns a query to a cursor variable. */
export function collectCursorDecl(statement: CursorStatement, source: Source, found: CursorDeclRecord[], scopes: ScopeEnds): void {
    const name = tokenText(source, cursorNameToken(statement));
    const declRange = ruleSpan(source, statement);
    const forSelectRange = forSelectRangeOf(statement, source);
    // The caller passes every SET statement. One that assigns a plain value has no query and is
    // passed over here, as is a declaration without a name.
    if (name && declRange && forSelectRange) {
        const common = statement.declare_set_cursor_common();
        // A DECLARE can hold its query directly, without the common part, and then has no options
        // to read.
        const options = common ? collectCursorOptions(common, source) : {};
        found.push({ kind: "cursor-decl", name, options, forSelectRange, declRange, visibleAt: visibleAfter(declRange, scopes) });
    }
}

/**
 * A declared cursor is named by an identifier, a cursor variable by a token with an at sign.
 */
function cursorNameToken(statement: CursorStatement): Token | null | undefined {
    return statement instanceof Declare_cursorContext ? statement.cursor_name()?.start : statement.LOCAL_ID()?.symbol;
}

function forSelectRangeOf(statement: CursorStatement, source: Source): OffsetRange | undefined {
    // Both statements can have the common part; only DECLARE may have the query as its own child
    // instead.
    const holder = statement.declare_set_cursor_common() ?? (statement instanceof Declare_cursorContext ? statement : undefined);
    const query = holder?.select_statement_standalone();
    return query ? ruleSpan(source, query) : undefined;
}

function collectCursorOptions(common: Declare_set_cursor_commonContext, source: Source): CursorDeclOptions {
    const options: CursorDeclOptions = {};
    // Follows the order of the text, on which the rule for conflicting options depends: LOCAL
    // STATIC GLOBAL yields scope "global" and type "static".
    for (const option of common.declare_set_cursor_common_partial()) {
        applyCursorOption(nodeText(source, option), options);
    }
    return options;
}

/** Of two options that exclude each other, the later one applies. */
function applyCursorOption(text: string, options: CursorDeclOptions): void {
    // The cases are in lower case, while a script may use any. Text that matches none leaves the
    // options as they are.
    const option = text.trim().toLowerCase();
    switch (option) {
        case "local":
        case "global":
            options.scope = option;
            break;
        case "forward_only":
        case "scroll":
            options.scroll = option;
            break;
        case "static":
        case "keyset":
        case "dynamic":
        case "fast_forward":
            options.type = option;
            break;
        case "read_only":
        case "scroll_locks":
        case "optimistic":
            options.access = option;
            break;
        default:
    }
}
