/*
 * Turns T-SQL text into a parse tree by giving the shared script parsing a lexer, a parser and the
 * rule to begin with. One export is fixed to whole scripts, the other takes the rule by name.
 */
import type { ParserRuleContext } from "antlr4ng";
import { parseScript, type ParsedScript } from "../common/parse.ts";
import type { Dialect } from "../dialects.ts";
import { TSqlLexer } from "./generated/TSqlLexer.ts";
import { TSqlParser, type Tsql_fileContext } from "./generated/TSqlParser.ts";

const parseFrom = <Tree extends ParserRuleContext>(text: string, entry: (parser: TSqlParser) => Tree): ParsedScript<Tree> =>
    parseScript(
        text,
        (input) => new TSqlLexer(input),
        (tokens) => new TSqlParser(tokens),
        entry,
    );

/** Parses a complete T-SQL script. */
export const parseTSql = (text: string): ParsedScript<Tsql_fileContext> => parseFrom(text, (parser) => parser.tsql_file());

export const tsqlDialect: Dialect = {
    ruleNames: TSqlParser.ruleNames,
    // Rules are methods of the parser, so `expression` calls `parser.expression()`. Other options
    // have no effect.
    parse: (text, { rule = "tsql_file" } = {}) =>
        parseFrom(text, (parser) => (parser as unknown as Record<string, () => ParserRuleContext>)[rule]!()),
};
