// What is loaded when somebody first opens a T-SQL script: the parser, and what reads its trees.
export { TSqlLexer } from "../../grammars/tsql/generated/TSqlLexer.ts";
export { TSqlParser } from "../../grammars/tsql/generated/TSqlParser.ts";
export { TSqlScript } from "./script.ts";
