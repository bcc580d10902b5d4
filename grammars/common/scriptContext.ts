import { ParserRuleContext, type ParseTree, type Token } from "antlr4ng";

/** Assigns what the runtime's class declares. With the hundreds of classes of a parse tree, that takes the engine a tenth of the time. */
class Context {
    declare public start: Token | null;
    declare public stop: Token | null;
    declare public children: ParseTree[];
    declare public invokingState: number;
    declare public parent: ParserRuleContext | null;

    public constructor(parent: ParserRuleContext | null, invokingState = -1) {
        this.start = null;
        this.stop = null;
        this.children = [];
        this.invokingState = invokingState;
        this.parent = parent;
    }
}

Object.setPrototypeOf(Context.prototype, ParserRuleContext.prototype);

/** What the generated parsers build their trees of: to everybody else it is the runtime's own class. */
export const ScriptContext = Context as unknown as typeof ParserRuleContext;
