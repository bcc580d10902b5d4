import {
    ParserRuleContext,
    RuleTransition,
    TerminalNode,
    type DecisionState,
    type IntervalSet,
    type RecognitionException,
    type Token,
    type TokenStream,
} from "antlr4ng";
import { ScriptParser, type ScriptGrammar } from "../common/scriptParser.ts";
import { PlPgSqlLexer } from "./generated/PlPgSqlLexer.ts";
import type { Createfunc_opt_itemContext } from "./generated/PlPgSqlParser.ts";
import type { RoutineBody } from "./routineBodies.ts";

const grammar: ScriptGrammar = {
    statement: "stmt",
    declarationLists: ["stmtmulti"],
    operators: /^a_expr/,
    name: "colid",
    separators: [PlPgSqlLexer.SEMI],
    needsSeparators: true,
    words: {
        "stmt SEMI": "a statement",
        SEMI: "';'",
        table_ref: "a table",
        a_expr: "an expression",
        colLabel: "a name",
        bareColLabel: "a name",
        privileges: "a privilege",
        privilege: "a privilege",
        rolespec: "a role",
        relation_expr: "a table",
        explain_option_name: "an option",
        nonreservedword: "a name",
        typename: "a type",
        colid: "a name",
        type_function_name: "a name",
        identifier: "a name",
        select_no_parens: "a query",
        "SELECT TABLE WITH": "a query",
        sconst: "a string",
        numericonly: "a number",
        signediconst: "a number",
        iconst: "a number",
        Numeric: "a number",
        DollarText: "the closing dollar quote",
        EndDollarStringConstant: "",
        // These can follow every name or string.
        indirection: "",
        UESCAPE: "",
    },
};

/** Distinguishes a call such as `f(a)` from a constant such as `f(a) 'x'`. */
interface CallSigns {
    valueRule: number;
    callRule: number;
    /** The tokens that can begin a function's name. */
    names: IntervalSet;
    strings: IntervalSet;
}

/** Computed when the first text is parsed. */
let callSigns: CallSigns | undefined;

/** The conditions of the PostgreSQL grammar on the current position. */
export abstract class PlPgSqlParserSupport extends ScriptParser {
    /** Whether an expression is between BETWEEN and its AND, by the context of its conditions. */
    private readonly lowerBounds = new WeakMap<ParserRuleContext, boolean>();

    /** The bodies of routines written in SQL, with positions in code points. */
    public readonly sqlBodies: RoutineBody[] = [];

    public constructor(input: TokenStream) {
        super(input, grammar);
    }

    /** Whether the next operator can come after its only operand. Up to version 13, the factorial can: `5 !`. */
    public OnlyAcceptableOps(): boolean {
        return this.tokenStream.LT(1)?.text === "!";
    }

    /** The next AND belongs to the BETWEEN before it, not to `z` in `x BETWEEN a AT TIME ZONE z AND b`. */
    public override skips({ ruleIndex }: DecisionState): boolean {
        return this.tokens.nextType() === PlPgSqlLexer.AND && this.ruleNames[ruleIndex] === "a_expr_and" && this.isInLowerBound();
    }

    /**
     * Only the text after the brackets distinguishes a call from a constant. With nested brackets, each level would read everything inside
     * it again.
     */
    public override chooses({ ruleIndex, transitions }: DecisionState): number | undefined {
        callSigns ??= this.findCallSigns();
        const { tokens } = this;
        const bracket = tokens.behind(tokens.index);
        const mayBeCall = ruleIndex === callSigns.valueRule && tokens.get(bracket).type === PlPgSqlLexer.OPEN_PAREN;
        if (!mayBeCall || !callSigns.names.contains(tokens.nextType())) {
            return undefined;
        }
        const end = tokens.closingOf(bracket, PlPgSqlLexer.CLOSE_PAREN);
        if (end === undefined || callSigns.strings.contains(tokens.get(tokens.behind(end)).type)) {
            return undefined;
        }
        const { callRule } = callSigns;
        const call = transitions.findIndex(
            ({
                target: {
                    transitions: [first],
                },
            }) => first instanceof RuleTransition && first.ruleIndex === callRule,
        );
        return call < 0 ? undefined : call + 1;
    }

    private findCallSigns(): CallSigns {
        const firstOf = (rule: string): IntervalSet => this.atn.nextTokens(this.atn.ruleToStartState[this.getRuleIndex(rule)]!);
        return {
            valueRule: this.getRuleIndex("c_expr"),
            callRule: this.getRuleIndex("func_expr"),
            names: firstOf("type_function_name"),
            strings: firstOf("sconst"),
        };
    }

    private isInLowerBound(): boolean {
        const conditions = this.context!;
        let result = this.lowerBounds.get(conditions);
        let level = this.depth - 1;
        for (let rule = conditions.parent; rule && result === undefined; rule = rule.parent) {
            level -= 1;
            const name = this.ruleNames[rule.ruleIndex]!;
            if (name === "a_expr_between" && this.hasTaken(level, PlPgSqlLexer.BETWEEN) && !this.hasTaken(level, PlPgSqlLexer.AND)) {
                result = true;
            } else {
                result = name.startsWith("a_expr") || name === "escape_" ? this.lowerBounds.get(rule) : false;
            }
        }
        this.lowerBounds.set(conditions, result ?? false);
        return result ?? false;
    }

    private hasTaken(level: number, type: number): boolean {
        return this.childrenSoFar(level).some((child) => child instanceof TerminalNode && child.symbol.type === type);
    }

    public override notifyErrorListeners(message: string, token: Token | null, error: RecognitionException | null): void {
        super.notifyErrorListeners((token && this.complaintAbout(token)) ?? message, token, error);
    }

    /** Describes what is wrong with a token, if there is more to say than that it doesn't fit. */
    private complaintAbout({ type, text = "", tokenIndex }: Token): string | undefined {
        // An unclosed token contains all the rest of the script, which is too much for a message.
        if (/Unterminated/.test(this.vocabulary.getSymbolicName(type) ?? "")) {
            const [opening] = /^(?:[a-z]&?)?['"]|/i.exec(text)!;
            return `This ${opening || "/*"} is never closed.`;
        }
        // The keywords of PL/pgSQL can't be names, though some look like good names for a column: info, open, constant.
        const names = this.atn.nextTokens(this.atn.ruleToStartState[this.getRuleIndex("colLabel")]!);
        const fits = (this.predictor.expectedAt(tokenIndex) ?? this.getExpectedTokens()).contains(PlPgSqlLexer.Identifier);
        return fits && !names.contains(type) && /^'\w/.test(this.vocabulary.getLiteralName(type) ?? "")
            ? `Unexpected '${text}'; put it in double quotes to use it as a name.`
            : undefined;
    }

    /** Called after the options of a routine. The routine's body is a string. If it is SQL, it is parsed after the rest of the script. */
    public ParseRoutineBody(): void {
        const options = this.childrenSoFar(this.depth - 1).filter(
            (child) => child instanceof ParserRuleContext,
        ) as Createfunc_opt_itemContext[];
        const language = options.map((option) => option.nonreservedword_or_sconst()?.getText()).find(Boolean);
        const [body, libraryName] = options.flatMap((option) => option.func_as()?.sconst() ?? []);
        if (body?.start && body.stop && !libraryName && /^'?sql'?$/i.test(language ?? "")) {
            this.sqlBodies.push({ start: body.start.start, end: body.stop.stop + 1 });
        }
    }
}
