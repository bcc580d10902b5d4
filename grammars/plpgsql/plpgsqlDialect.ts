import type { ParserRuleContext } from "antlr4ng";
import { parseScript, type ParsedScript } from "../common/parse.ts";
import type { Dialect } from "../dialects.ts";
import { PlPgSqlLexer } from "./generated/PlPgSqlLexer.ts";
import { PlPgSqlParser, type RootContext } from "./generated/PlPgSqlParser.ts";

const parseFrom = <Tree extends ParserRuleContext>(text: string, entry: (parser: PlPgSqlParser) => Tree): ParsedScript<Tree> =>
    parseScript(
        text,
        (input) => new PlPgSqlLexer(input),
        (tokens) => new PlPgSqlParser(tokens),
        entry,
    );

/** Parses a whole PostgreSQL script. */
export const parsePlPgSql = (text: string): ParsedScript<RootContext> => parseFrom(text, (parser) => parser.root());

export const plpgsqlDialect: Dialect = {
    ruleNames: PlPgSqlParser.ruleNames,
    parse: (text, { rule = "root" } = {}) =>
        parseFrom(text, (parser) => (parser as unknown as Record<string, () => ParserRuleContext>)[rule]!()),
};
