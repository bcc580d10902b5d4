export type { Command, Piece, Span, Statement } from "./pieces.ts";
export { piecesOf, ScriptReader, type Change } from "./scriptReader.ts";
export { serverText, type ServerText } from "./serverText.ts";
export { variablesIn, type Variable } from "./variables.ts";
