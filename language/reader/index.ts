export type { Command, Piece, Span, Statement } from "./pieces.ts";
export { chosenPieces, type Extent } from "./chosenPieces.ts";
export { missedQuoteIn, piecesOf, ScriptReader, unclosedIn, type Change } from "./scriptReader.ts";
export { consoleParts, serverText, wordJoint, type ServerText } from "./serverText.ts";
export { variablesIn, type Variable } from "./variables.ts";
export { simpleStatements, startsOfStatements, statementsAndConditions, statementStarts } from "./batchStatements.ts";
export { wordsIn, type Word } from "./words.ts";
