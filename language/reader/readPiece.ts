import type { Command, Piece } from "./pieces.ts";

/** What the commands so far have chosen for the rest of the script. */
export interface ConsoleState {
    /** What ends a statement; only MySQL's DELIMITER changes it. */
    readonly delimiter: string;
    readonly variableMark: string;
    /** Whether no line from here on ends the rows of a COPY. */
    readonly hasNoRows: boolean;
}

/** A piece, and what one must know to read the rest, or to read it again. */
export interface ReadPiece {
    piece: Piece;
    /** Where reading goes on. */
    next: number;
    /** A change behind this place can't alter the piece. */
    seen: number;
    /** As it is behind the piece. */
    state: ConsoleState;
}

/** Reads the next piece from a place on; nothing if there is none. */
export type ReadNext = (text: string, from: number, state: ConsoleState) => ReadPiece | undefined;

/** DELIMITER, and SET DEFINE with its older name SET SCAN. */
export function stateBehind({ name, arguments: given }: Command, state: ConsoleState): ConsoleState {
    const [delimiter] = name === "delimiter" ? given.split(/\s/) : [];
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
