import type { Command, Piece, Span } from "./pieces.ts";
import type { ScriptReader } from "./scriptReader.ts";

/** What runs unless something is selected. A batch is what SQL Server reads at once; elsewhere it is the statement. */
export type Extent = "script" | "batch" | "statement";

/** What somebody means to run, and the console's commands above it, which it may rely on. */
export interface ChosenPieces {
    pieces: Piece[];
    before: Command[];
}

/** The selection runs as it is, whatever it cuts off at its ends; without one it is what the extent says. */
export function chosenPieces(reader: ScriptReader, { start, end, cursor }: Span & { cursor: number }, extent: Extent): ChosenPieces {
    if (end > start) {
        return { pieces: reader.piecesIn({ start, end }), before: reader.commandsBefore(start) };
    }
    if (extent === "script") {
        return { pieces: reader.pieces, before: [] };
    }
    const piece = extent === "batch" ? reader.pieceAt(cursor) : reader.statementAt(cursor);
    return piece ? { pieces: [piece], before: reader.commandsBefore(piece.start) } : { pieces: [], before: [] };
}
