import {
    ATN, Parser, ParserATNSimulator, PredictionMode, StarLoopEntryState, type ATNConfigSet, type DFA, type DFAState,
    type ParserRuleContext, type TokenStream,
} from "antlr4ng";
import { ScriptErrorStrategy } from "../common/scriptErrorStrategy.ts";
import { PlSqlLexer } from "./generated/PlSqlLexer.ts";

/** What begins a join, in front of JOIN or of one of the words behind it. */
const joinWords = new Set([
    PlSqlLexer.PARTITION, PlSqlLexer.CROSS, PlSqlLexer.NATURAL, PlSqlLexer.INNER, PlSqlLexer.FULL, PlSqlLexer.LEFT,
    PlSqlLexer.RIGHT, PlSqlLexer.OUTER,
]);
const furtherJoinWords = new Set([...joinWords, PlSqlLexer.JOIN, PlSqlLexer.APPLY, PlSqlLexer.BY]);

const numericFunctions = new Set([
    PlSqlLexer.SUM, PlSqlLexer.COUNT, PlSqlLexer.ROUND, PlSqlLexer.AVG, PlSqlLexer.MIN, PlSqlLexer.MAX, PlSqlLexer.LEAST,
    PlSqlLexer.GREATEST,
]);

/** SET followed by one of these is a statement. SQL*Plus has no settings with such names. */
const statementSettings = new Set([PlSqlLexer.TRANSACTION, PlSqlLexer.CONSTRAINT, PlSqlLexer.CONSTRAINTS]);

const firstChoice = 1;
const leaveLoop = 2;

class PlSqlParserATNSimulator extends ParserATNSimulator {
    private readonly script = this.parser.getRuleIndex("sql_script");
    private readonly setCommand = this.parser.getRuleIndex("set_command");

    /**
     * `SET TRANSACTION READ ONLY` could also be SQL*Plus setting TRANSACTION to READ, and then a call of ONLY. So no further
     * command is taken there.
     */
    public override adaptivePredict(input: TokenStream, decision: number, context: ParserRuleContext | null): number {
        const inScript = context?.ruleIndex === this.script && this.atn.getDecisionState(decision) instanceof StarLoopEntryState;
        const setsStatement = inScript && input.LA(1) === PlSqlLexer.SET && statementSettings.has(input.LA(2));
        return setsStatement ? leaveLoop : super.adaptivePredict(input, decision, context);
    }

    /**
     * In the quick mode the runtime merges what it has read over and over where a hook is in play: each call inside
     * another, as in `NVL(NVL(a, 1), 1)`, would take three times as long as the one around it.
     */
    public override computeTargetState(dfa: DFA, previous: DFAState, token: number): DFAState {
        const mode = this.predictionMode;
        this.predictionMode = PredictionMode.LL;
        try {
            return super.computeTargetState(dfa, previous, token);
        } finally {
            this.predictionMode = mode;
        }
    }

    /**
     * Where nothing fits, an error of the script's own rule would cost all the rest of the script. So a command of SQL*Plus
     * is tried all the same, and SET takes the setting that it knows: then only what follows is wrong.
     */
    protected override getSynValidOrSemInvalidAltThatFinishedDecisionEntryRule(
        configs: ATNConfigSet, context: ParserRuleContext,
    ): number {
        const alternative = super.getSynValidOrSemInvalidAltThatFinishedDecisionEntryRule(configs, context);
        const tried = context.ruleIndex === this.script || context.ruleIndex === this.setCommand;
        return alternative === ATN.INVALID_ALT_NUMBER && tried ? firstChoice : alternative;
    }
}

/** The questions that the PL/SQL grammar asks about the place it has reached. */
export abstract class PlSqlParserSupport extends Parser {
    public constructor(input: TokenStream) {
        super(input);
        this.errorHandler = new ScriptErrorStrategy();
        // The generated constructor, which runs after this one, sets a simulator of the runtime. Ours takes its place.
        Object.defineProperty(this, "interpreter", {
            configurable: true,
            set: ({ atn, decisionToDFA, sharedContextCache }: ParserATNSimulator) => {
                const value = new PlSqlParserATNSimulator(this, atn, decisionToDFA, sharedContextCache);
                Object.defineProperty(this, "interpreter", { value, writable: true });
            },
        });
    }

    // No server has told its version yet, so the syntax of every version is welcome.

    public isVersion10(): boolean {
        return true;
    }

    public isVersion11(): boolean {
        return true;
    }

    public isVersion12(): boolean {
        return true;
    }

    /** Every word that begins a join could also be the alias of the table before it, and sometimes is. */
    public isNotStartOfJoin(): boolean {
        const next = this.tokenStream.LA(1);
        return next !== PlSqlLexer.JOIN && !(joinWords.has(next) && furtherJoinWords.has(this.tokenStream.LA(2)));
    }

    /** Columns may be named like these functions, so the bracket behind the name counts too. */
    public IsNotNumericFunction(): boolean {
        return !(numericFunctions.has(this.tokenStream.LA(1)) && this.tokenStream.LA(2) === PlSqlLexer.LEFT_PAREN);
    }
}
