import { ParserRuleContext, type ParseTree, type Token } from "antlr4ng";

/**
 * Only declares the fields of the runtime's class. Each generated context assigns them itself: with hundreds of classes, the engine would
 * be slow to do it here.
 */
class Context {
    declare public start: Token | null;
    declare public stop: Token | null;
    declare public children: ParseTree[];
    declare public invokingState: number;
    declare public parent: ParserRuleContext | null;
}

Object.setPrototypeOf(Context.prototype, ParserRuleContext.prototype);

/** The base class of the generated parsers' trees. To all other code it is the runtime's own class. */
export const ScriptContext = Context as unknown as new (parent: ParserRuleContext | null) => ParserRuleContext & { children: ParseTree[] };

/** The children of every context whose rule isn't over yet. */
export const noChildren: ParseTree[] = [];
