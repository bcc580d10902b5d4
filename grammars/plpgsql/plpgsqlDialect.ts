/*
 * Parses PostgreSQL scripts together with the routine bodies in them. `parseFrom` runs the lexer
 * and the parser from a given rule, then passes the places of the bodies to `addBodyErrors`, with
 * `parsePlPgSql` as the way to parse them.
 */
import type { ParserRuleContext } from "antlr4ng";
import { parseScript, type ParsedScript } from "../common/parse.ts";
import type { Dialect } from "../dialects.ts";
import { PlPgSqlLexer } from "./generated/PlPgSqlLexer.ts";
import { PlPgSqlParser, type RootContext } from "./generated/PlPgSqlParser.ts";
import { addBodyErrors, type RoutineBody } from "./routineBodies.ts";

function parseFrom<Tree extends ParserRuleContext>(text: string, entry: (parser: PlPgSqlParser) => Tree): ParsedScript<Tree> {
    let bodies: readonly RoutineBody[] = [];
    const parsed = parseScript(
        text,
        (input) => new PlPgSqlLexer(input),
        (tokens) => new PlPgSqlParser(tokens),
        (parser) => {
            // This takes the array before the rule runs, so bodies found during the parse are seen
            // only if the parser adds them to this same array.
            bodies = parser.sqlBodies;
            return entry(parser);
        },
    );
    const places = bodies.map(({ start, end }) => ({ start: parsed.offsetOf(start), end: parsed.offsetOf(end) }));
    addBodyErrors(text, parsed, places, parsePlPgSql);
    return parsed;
}

/** Parses a complete PostgreSQL script. */
export function parsePlPgSql(text: string): ParsedScript<RootContext> {
    return parseFrom(text, (parser) => parser.root());
}

export const plpgsqlDialect: Dialect = {
    ruleNames: PlPgSqlParser.ruleNames,
    // The rule's name is used as the name of a parser method, so an unknown one throws a
    // TypeError.
    parse: (text, { rule = "root" } = {}) =>
        parseFrom(text, (parser) => (parser as unknown as Record<string, () => ParserRuleContext>)[rule]!()),
};
