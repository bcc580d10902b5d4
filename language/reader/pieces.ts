/** A part of a script, in UTF-16 units. */
export interface Span {
    start: number;
    /** Exclusive. */
    end: number;
}

interface PieceOfScript extends Span {
    /** The character that marks variables here: `&`, `:`, `$(`, or the one chosen by SET DEFINE. Empty if there are no variables. */
    variableMark: string;
    /** The data lines after a COPY, without the `\.` that ends them. */
    rows?: Span;
}

/**
 * A part that is sent to the server, without its ending mark and the white space around it. A SQL Server batch is one statement, comments
 * included, since the server stores them with a routine's text.
 */
export interface Statement extends PieceOfScript {
    kind: "statement";
    /** How often it is sent: the count of a GO, otherwise once. */
    times: number;
    /** The command that ended the statement, if it wasn't just a semicolon: `GO 5`, `/`, `\gset`, `\G`. */
    endedBy?: Command;
    /** Console commands inside the statement, which are carried out first. `:r` inserts the text of a file in its place. */
    commands?: Command[];
}

/** A part that the console handles itself. */
export interface Command extends PieceOfScript {
    kind: "command";
    /** The full name in lower case, except for letters after a backslash: `execute`, `@@`, `:setvar`, `.mode`, `\G`. */
    name: string;
    /** As written, without white space around it and without a final semicolon. Hyphens that join lines are replaced by spaces. */
    arguments: string;
    argumentsStart: number;
}

export type Piece = Statement | Command;
