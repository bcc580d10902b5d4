import { PlusLoopbackState, StarLoopEntryState, Token, type DecisionState, type RecognitionException, type TokenStream } from "antlr4ng";
import { ScriptParser, type ScriptGrammar } from "../common/scriptParser.ts";
import { ScriptRecovery } from "../common/scriptRecovery.ts";
import { PlSqlLexer } from "./generated/PlSqlLexer.ts";

/** What can follow every value. */
const operators = `AND OR NOT IN IS BETWEEN LIKE LIKEC LIKE2 LIKE4 MEMBER SUBMULTISET MULTISET AT DAY YEAR ON COLLATE MOD \
BAR ASTERISK SOLIDUS PLUS_SIGN MINUS_SIGN DOUBLE_ASTERISK EQUALS_OP NOT_EQUAL_OP GREATER_THAN_OP LESS_THAN_OP \
CARRET_OPERATOR_PART EXCLAMATION_OPERATOR_PART`;

const grammar: ScriptGrammar = {
    statement: "statement",
    declarationLists: ["create_package", "create_package_body", "seq_of_declare_specs"],
    name: "regular_id",
    separators: [PlSqlLexer.SEMICOLON],
    landmarks: [PlSqlLexer.PROCEDURE, PlSqlLexer.FUNCTION],
    words: {
        unit_statement: "a statement",
        statement: "a statement",
        "ALL PROMPT_MESSAGE START_CMD": "",
        expression: "an expression",
        concatenation: "an expression",
        type_spec: "a type",
        identifier: "a name",
        id_expression: "a name",
        regular_id: "a name",
        DOLLAR_IF: "",
        "CHAR_STRING NATIONAL_CHAR_STRING_LIT": "a string",
        CHAR_STRING: "a string",
        "UNSIGNED_INTEGER APPROXIMATE_NUM_LIT": "a number",
        UNSIGNED_INTEGER: "a number",
        "SEMICOLON SOLIDUS": "';'",
        SEMICOLON: "';'",
        [`${operators} USING`]: "",
        [operators]: "",
        "PERCENT_FOUND PERCENT_ISOPEN PERCENT_NOTFOUND PERCENT_ROWCOUNT": "",
        "PERIOD LEFT_PAREN AT_SIGN LEFT_BRACKET": "",
    },
};

const outerJoins = [PlSqlLexer.FULL, PlSqlLexer.LEFT, PlSqlLexer.RIGHT];
const joins = [PlSqlLexer.JOIN, PlSqlLexer.INNER, ...outerJoins];

/** The words that begin a join, with the words that have to follow. Anywhere else they are aliases, as in `emp outer`. */
const joinOpenings = new Map([
    [PlSqlLexer.PARTITION, [PlSqlLexer.BY]],
    [PlSqlLexer.CROSS, [PlSqlLexer.APPLY, ...joins]],
    [PlSqlLexer.OUTER, [PlSqlLexer.APPLY]],
    [PlSqlLexer.NATURAL, joins],
    [PlSqlLexer.INNER, [PlSqlLexer.JOIN]],
    ...outerJoins.map((word): [number, number[]] => [word, [PlSqlLexer.JOIN, PlSqlLexer.OUTER]]),
]);

const numericFunctions = new Set([
    PlSqlLexer.SUM,
    PlSqlLexer.COUNT,
    PlSqlLexer.ROUND,
    PlSqlLexer.AVG,
    PlSqlLexer.MIN,
    PlSqlLexer.MAX,
    PlSqlLexer.LEAST,
    PlSqlLexer.GREATEST,
]);

/** SET followed by one of these is a statement. SQL*Plus has no settings with such names. */
const statementSettings = new Set([PlSqlLexer.TRANSACTION, PlSqlLexer.CONSTRAINT, PlSqlLexer.CONSTRAINTS]);

/** Statements that contain others. */
const units = new Set([
    "anonymous_block",
    "create_function_body",
    "create_package",
    "create_package_body",
    "create_procedure_body",
    "create_trigger",
    "create_type",
]);

/** What can follow a name that begins a statement. */
const afterCalledName = new Set([PlSqlLexer.SEMICOLON, PlSqlLexer.LEFT_PAREN, PlSqlLexer.PERIOD, PlSqlLexer.AT_SIGN, PlSqlLexer.ASSIGN_OP]);

/** The words that begin something that a rule sometimes has to leave out. */
const skippedWords = new Set([PlSqlLexer.SET, PlSqlLexer.PROCEDURE, PlSqlLexer.FUNCTION, ...joinOpenings.keys()]);

/** The conditions of the PL/SQL grammar on the current position. */
export abstract class PlSqlParserSupport extends ScriptParser {
    private endOfBrokenUnit = 0;

    public constructor(input: TokenStream) {
        super(input, grammar);
    }

    // The server's version isn't known here, so the syntax of every version is accepted.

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
        const next = this.tokens.nextType();
        return next !== PlSqlLexer.JOIN && !joinOpenings.get(next)?.includes(this.tokenStream.LA(2));
    }

    /**
     * Columns may have the names of these functions, so the bracket after the name matters too. CASE may also be a name, but not before
     * WHEN: otherwise it would stay unclear until the last END how many nested expressions there are.
     */
    public IsNotNumericFunction(): boolean {
        const next = this.tokens.nextType();
        return (
            !(numericFunctions.has(next) && this.tokenStream.LA(2) === PlSqlLexer.LEFT_PAREN)
            && !(next === PlSqlLexer.CASE && this.tokenStream.LA(2) === PlSqlLexer.WHEN)
        );
    }

    /**
     * A mistake may cut a package or a block short. The rest of it isn't a valid script then, and an error for each of its statements would
     * help nobody.
     */
    public override notifyErrorListeners(message: string, token: Token | null, error: RecognitionException | null): void {
        const index = token?.tokenIndex ?? 0;
        if (index < this.endOfBrokenUnit && !this.context?.parent) {
            return;
        }
        super.notifyErrorListeners(message, token, error);
        if (index >= this.endOfBrokenUnit && this.isInUnit()) {
            this.endOfBrokenUnit = this.endOfUnit(index);
        }
    }

    private isInUnit(): boolean {
        let rule = this.context;
        while (rule && !units.has(this.ruleNames[rule.ruleIndex]!)) {
            rule = rule.parent;
        }
        return rule !== null;
    }

    /** A unit ends with a slash after a semicolon, or at the latest where the next one is created. */
    private endOfUnit(start: number): number {
        let previous = Token.EOF;
        for (let index = start; index < this.tokenStream.size; index += 1) {
            const { type, channel } = this.tokenStream.get(index);
            if (previous === PlSqlLexer.SEMICOLON && (type === PlSqlLexer.SOLIDUS || type === PlSqlLexer.CREATE)) {
                return index;
            }
            previous = channel === Token.DEFAULT_CHANNEL ? type : previous;
        }
        return Infinity;
    }

    /** Called after a slash without a semicolon, which may only end the script or the source of a Java class. */
    public endScript(): void {
        const endsJava = this.tokenStream.LT(-2)?.type === PlSqlLexer.RIGHT_CURLY_PAREN;
        if (!endsJava && this.tokens.nextType() !== Token.EOF && this.errorHandler instanceof ScriptRecovery) {
            this.errorHandler.complain("The statement before the '/' is missing its ';'.");
        }
    }

    /**
     * `SET TRANSACTION READ ONLY` could also be SQL*Plus setting TRANSACTION to READ, followed by a call of ONLY. After a PIVOT, `LEFT
     * JOIN` could also be an alias LEFT and a plain join. And where an END is missing, the PROCEDURE after it isn't a statement, though a
     * call may begin with that name.
     */
    public override skips(decision: DecisionState): boolean {
        const next = this.tokens.nextType();
        if (!skippedWords.has(next)) {
            return false;
        }
        const second = this.tokenStream.LA(2);
        const rule = this.ruleNames[decision.ruleIndex]!;
        switch (next) {
            case PlSqlLexer.SET:
                return rule === "sql_script" && decision instanceof StarLoopEntryState && statementSettings.has(second);
            case PlSqlLexer.PROCEDURE:
            case PlSqlLexer.FUNCTION:
                return rule === "seq_of_statements" && decision instanceof PlusLoopbackState && !afterCalledName.has(second);
            default:
                return (rule === "pivot_clause" || rule === "unpivot_clause") && !this.isNotStartOfJoin();
        }
    }
}
