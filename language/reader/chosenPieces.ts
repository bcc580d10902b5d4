import type { Command, Piece, Span } from "./pieces.ts";
import type { ScriptReader } from "./scriptReader.ts";

/** What runs if nothing is selected. A batch is what SQL Server reads at once. For other engines it is the same as a statement. */
export type Extent = "script" | "batch" | "statement";

/** The pieces to run, and the console commands before them, which they may depend on. */
export interface ChosenPieces {
    pieces: Piece[];
    before: Command[];
}

/** Returns the pieces to run. A selection runs exactly as it is, even if it cuts a statement. Without one, the extent decides. */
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
