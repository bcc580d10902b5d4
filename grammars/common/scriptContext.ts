import { ParserRuleContext, type ParseTree, type Token } from "antlr4ng";

/** Only declares what the runtime's class has. Each generated context assigns these itself: with hundreds of classes, the engine would be slow to do so here. */
class Context {
    declare public start: Token | null;
    declare public stop: Token | null;
    declare public children: ParseTree[];
    declare public invokingState: number;
    declare public parent: ParserRuleContext | null;
}

Object.setPrototypeOf(Context.prototype, ParserRuleContext.prototype);

/** What the generated parsers build their trees of: to everybody else it is the runtime's own class. */
export const ScriptContext = Context as unknown as new (parent: ParserRuleContext | null) => ParserRuleContext & { children: ParseTree[] };

/** What contexts have before their rule is over. */
export const noChildren: ParseTree[] = [];
