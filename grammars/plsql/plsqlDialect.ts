/*
 * Joins the PL/SQL lexer and parser to the shared script parsing. Both exports go through
 * parseFrom and differ only in the entry rule they call on the new parser.
 */
import type { ParserRuleContext } from "antlr4ng";
import { parseScript, type ParsedScript } from "../common/parse.ts";
import type { Dialect } from "../dialects.ts";
import { spreadMethods } from "../common/spreadMethods.ts";
import { PlSqlLexer } from "./generated/PlSqlLexer.ts";
import { PlSqlParser, type Sql_scriptContext } from "./generated/PlSqlParser.ts";

// Runs once when the module is loaded, before parseFrom can create a parser.
spreadMethods(PlSqlParser);

const parseFrom = <Tree extends ParserRuleContext>(text: string, entry: (parser: PlSqlParser) => Tree): ParsedScript<Tree> =>
    parseScript(
        text,
        (input) => new PlSqlLexer(input),
        (tokens) => new PlSqlParser(tokens),
        entry,
    );

/** Parses a complete PL/SQL script. */
export const parsePlSql = (text: string): ParsedScript<Sql_scriptContext> => parseFrom(text, (parser) => parser.sql_script());

export const plsqlDialect: Dialect = {
    ruleNames: PlSqlParser.ruleNames,
    // The rule's name serves as the name of a parser method, so a name without such a method makes
    // the call throw a TypeError.
    parse: (text, { rule = "sql_script" } = {}) =>
        parseFrom(text, (parser) => (parser as unknown as Record<string, () => ParserRuleContext>)[rule]!()),
};
