import type { Command, Piece } from "./pieces.ts";

/** The settings that earlier commands have made for the rest of the script. */
export interface ConsoleState {
    /** What ends a statement. Only MySQL's DELIMITER changes it. */
    readonly delimiter: string;
    readonly variableMark: string;
    /** Whether no later line ends the rows of a COPY. */
    readonly hasNoRows: boolean;
}

/** A piece, and everything needed to continue reading after it, or to read it again. */
export interface ReadPiece {
    piece: Piece;
    /** Where reading continues. */
    next: number;
    /** Changes after this position can't affect the piece. */
    seen: number;
    /** The state after the piece. */
    state: ConsoleState;
}

/** Reads the next piece from a position, or returns undefined if there is none. */
export type ReadNext = (text: string, from: number, state: ConsoleState) => ReadPiece | undefined;

/** Returns the state after a command: DELIMITER, or SET DEFINE with its older name SET SCAN. */
export function stateBehind({ name, arguments: given }: Command, state: ConsoleState): ConsoleState {
    const [delimiter] = name === "delimiter" ? given.replaceAll(/['"`]/g, "").split(/\s/) : [];
    const [, define] = (name === "set" && /(?:^|\s)(?:def(?:ine)?|scan)\s+(\S+)/i.exec(given)) || [];
    if (delimiter) {
        return { ...state, delimiter };
    }
    if (define !== undefined) {
        const named: Record<string, string> = { on: "&", off: "" };
        return { ...state, variableMark: named[define.toLowerCase()] ?? define.replaceAll(/['"]/g, "") };
    }
    return state;
}
