/** A stretch of a script, in UTF-16 units. */
export interface Span {
    start: number;
    /** Not included. */
    end: number;
}

interface PieceOfScript extends Span {
    /** What begins a variable here: `&`, `:`, `$(`, or what SET DEFINE has chosen instead. Nothing where there are none. */
    variableMark: string;
    /** The lines of data that follow a COPY, without the `\.` that ends them. */
    rows?: Span;
}

/**
 * What goes to the server. Neither the mark that ends it belongs to it nor blanks around it. A SQL Server batch is one
 * statement, comments included, since the server keeps them with a routine's text.
 */
export interface Statement extends PieceOfScript {
    kind: "statement";
    /** How often it is sent: the count of GO, otherwise once. */
    times: number;
    /** What ended it, if that was a command and no mere semicolon: `GO 5`, `/`, `\gset`, `\G`. */
    endedBy?: Command;
    /** What stands amid it and is for the console, which obeys it first; `:r` puts the text of a file in its own place. */
    commands?: Command[];
}

/** What the console keeps to itself. */
export interface Command extends PieceOfScript {
    kind: "command";
    /** Without abbreviation and in lower case, but for letters behind a backslash: `execute`, `@@`, `:setvar`, `.mode`, `\G`. */
    name: string;
    /** As written, without blanks around it and without a last semicolon. Hyphens that join lines are blanks here. */
    arguments: string;
    argumentsStart: number;
}

export type Piece = Statement | Command;
