import type { CharStream, ParserRuleContext } from "antlr4ng";
import { parseScript, type ParsedScript } from "../common/parse.ts";
import type { Dialect } from "../dialects.ts";
import { MySQLLexer } from "./generated/MySQLLexer.ts";
import { MySQLParser, type QueriesContext } from "./generated/MySQLParser.ts";
import { newestVersion, readSqlModes } from "./serverSettings.ts";

/** The server's settings that affect how it reads a text. */
export interface ServerSettings {
    /** For example 80017 for 8.0.17. The default is the newest supported version. */
    version?: number | undefined;
    /** The value of the server's variable `sql_mode`. */
    modes?: string | undefined;
}

function parseFrom<Tree extends ParserRuleContext>(
    text: string,
    { version = newestVersion, modes = "" }: ServerSettings,
    entry: (parser: MySQLParser) => Tree,
): ParsedScript<Tree> {
    const settings = { serverVersion: version, sqlModes: readSqlModes(modes) };
    const makeLexer = (input: CharStream) => Object.assign(new MySQLLexer(input), settings);
    return parseScript(text, makeLexer, (tokens) => new MySQLParser(tokens), entry);
}

/** Parses a complete MySQL script. */
export const parseMySQL = (text: string, settings: ServerSettings = {}): ParsedScript<QueriesContext> =>
    parseFrom(text, settings, (parser) => parser.queries());

export const mysqlDialect: Dialect = {
    ruleNames: MySQLParser.ruleNames,
    parse: (text, { rule = "queries", version, modes } = {}) =>
        parseFrom(text, { version: version ? Number(version) : undefined, modes }, (parser) =>
            (parser as unknown as Record<string, () => ParserRuleContext>)[rule]!(),
        ),
};
