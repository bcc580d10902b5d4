// Loaded when the first T-SQL script is opened: the parser, and the code that reads its trees.
export { TSqlLexer } from "../../grammars/tsql/generated/TSqlLexer.ts";
export { TSqlParser } from "../../grammars/tsql/generated/TSqlParser.ts";
export { TSqlScript } from "./script.ts";
