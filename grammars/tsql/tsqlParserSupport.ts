import {
    ATN, ATNConfig, HashSet, Parser, ParserATNSimulator, Token, type ATNConfigSet, type BitSet, type ParserRuleContext,
    type PredicateTransition, type PredPrediction, type TokenStream,
} from "antlr4ng";
import { TSqlLexer } from "./generated/TSqlLexer.ts";

/** The alternative that every decision of `tsql_file` has for one more batch. */
const aBatch = 1;

/**
 * The runtime asks the grammar's hooks only about the place where a prediction begins, and takes them for true
 * further ahead. `CREATE USER u WITHOUT LOGIN` would then also be `CREATE USER u` and a call of a procedure
 * WITHOUT. So further ahead the hooks are answered here.
 *
 * The runtime keeps what it learns and uses it for every later script. Hence an answer may rest on nothing but
 * the token just passed and the rule that took it.
 */
class TSqlParserATNSimulator extends ParserATNSimulator {
    private readonly script = this.parser.getRuleIndex("tsql_file");
    private readonly goStatement = this.parser.getRuleIndex("go_statement");
    private readonly querySpecification = this.parser.getRuleIndex("query_specification");
    private passedGo = false;

    protected override closure(
        config: ATNConfig, configs: ATNConfigSet, busy: HashSet<ATNConfig>,
        collectPredicates: boolean, fullCtx: boolean, atEnd: boolean,
    ): void {
        this.passedGo = config.state.ruleIndex === this.goStatement;
        // What has been walked for another reading of the same token was walked with other answers.
        super.closure(config, configs, this.passedGo ? new HashSet() : busy, collectPredicates, fullCtx, atEnd);
    }

    protected override predTransition(
        config: ATNConfig, hook: PredicateTransition, collectPredicates: boolean, inContext: boolean, fullCtx: boolean,
    ): ATNConfig | null {
        if (collectPredicates) {
            return super.predTransition(config, hook, collectPredicates, inContext, fullCtx);
        }
        const passed = this.predictionState?.input?.LA(1);
        const holds = this.passedGo || (hook.ruleIndex === this.querySpecification && passed === TSqlLexer.SEMI);
        return holds ? ATNConfig.createWithConfig(hook.target, config) : null;
    }

    // An error of the script's own rule would cost all the rest of the script. So where nothing fits there, a batch is
    // predicted all the same: the batch then has the error and skips only what it must.

    protected override getSynValidOrSemInvalidAltThatFinishedDecisionEntryRule(
        configs: ATNConfigSet, context: ParserRuleContext,
    ): number {
        const alternative = super.getSynValidOrSemInvalidAltThatFinishedDecisionEntryRule(configs, context);
        return alternative === ATN.INVALID_ALT_NUMBER && context.ruleIndex === this.script ? aBatch : alternative;
    }

    protected override evalSemanticContext(hooks: PredPrediction[], context: ParserRuleContext, complete: boolean): BitSet {
        const alternatives = super.evalSemanticContext(hooks, context, complete);
        if (alternatives.length === 0 && context.ruleIndex === this.script) {
            alternatives.set(aBatch);
        }
        return alternatives;
    }
}

/** The questions that the T-SQL grammar asks about the place it has reached. */
export abstract class TSqlParserSupport extends Parser {
    public constructor(input: TokenStream) {
        super(input);
        // The generated constructor, which runs after this one, sets a simulator of the runtime. Ours takes its place.
        Object.defineProperty(this, "interpreter", {
            configurable: true,
            set: ({ atn, decisionToDFA, sharedContextCache }: ParserATNSimulator) => {
                const value = new TSqlParserATNSimulator(this, atn, decisionToDFA, sharedContextCache);
                Object.defineProperty(this, "interpreter", { value, writable: true });
            },
        });
    }

    /**
     * A procedure may be called without EXECUTE only at the start of a batch. DBCC and THROW may serve as names,
     * but there they begin their own statements.
     */
    public atBatchStart(): boolean {
        const next = this.tokenStream.LA(1);
        return this.afterGo() && next !== TSqlLexer.DBCC && next !== TSqlLexer.THROW;
    }

    /** A query may begin with FROM only where the statement before it is surely over. */
    public fromStartsQuery(): boolean {
        return this.afterGo() || this.previous(1) === TSqlLexer.SEMI;
    }

    private afterGo(): boolean {
        const previous = this.previous(1);
        return previous === Token.EOF || previous === TSqlLexer.GO
            || (previous === TSqlLexer.DECIMAL && this.previous(2) === TSqlLexer.GO);
    }

    /** The type of the token that many places back; EOF before the first one. */
    private previous(distance: number): number {
        return this.tokenStream.LT(-distance)?.type ?? Token.EOF;
    }
}
