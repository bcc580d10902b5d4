import type { EngineId } from "../engines.ts";
import { isFirstOnLine, lineEnd, pastBlanks, pastBlanksAndComments, pastBlanksOnLine, withoutBlanksBehind } from "./blanks.ts";
import { blocksAt } from "./blocks.ts";
import { behindCommand, commandOf } from "./commands.ts";
import { commandFinders } from "./consoles.ts";
import { rowsBehind, takesRows } from "./copyRows.ts";
import { lexisOf } from "./lexes.ts";
import type { Command, Piece } from "./pieces.ts";
import { quietEnd, withGaps } from "./quietStretches.ts";
import { stateBehind, type ConsoleState, type ReadNext, type ReadPiece } from "./readPiece.ts";

/** An engine whose statements end with semicolons. */
type Engine = Exclude<EngineId, "mssql">;

/** Lines that end the statement before them, and their possible first characters. */
const endingLines: Partial<Record<Engine, { starts: string; pattern: RegExp }>> = {
    oracle: { starts: "/.", pattern: /(?:(?:\.[^\S\n]*\n\s*)?\/|\.[^\S\n]*\n\s*r(?:un)?;?)[^\S\n]*(?=\n|$)/iy },
    mysql: { starts: "dD", pattern: /delimiter(?=[^\S\n])/iy },
    sqlite: { starts: "/gG", pattern: /(?:\/|go)[^\S\n]*(?=\n|$)/iy },
};

/** The start of statements that contain others, whose semicolons don't end them. */
const holders: Record<Engine, RegExp> = {
    oracle: withGaps(
        String.raw`(?:begin|declare)\b|<<|create (?:or replace )?(?:and (?:resolve|compile) )?(?:(?:no)?force )?(?:(?:non)?editionable )?(?:function|procedure|package|trigger|type|library|java|mle)\b|with (?:function|procedure)\b`,
    ),
    pgsql: withGaps(String.raw`create (?:or replace )?(?:function|procedure|rule)\b`),
    // Dumps put parts of it in comments such as /*!50003 ... */. MariaDB also runs blocks, branches and loops outside of routines.
    mysql: /(?:\/\*M?!\d*\s*)?create(?:\s|\/\*(?!M?!)[^*]*(?:\*(?!\/)[^*]*)*\*\/|(?:--|#)[^\n]*\n|\*\/|\/\*M?!\d*|or\s+replace\b|aggregate\b|definer\s*=\s*(?:`[^`]*`|'[^']*'|[^\s*`'])+(?=[\s*]))+(?:function|procedure|trigger|event)\b|(?:begin\s+not\s+atomic|case|for|if|loop|repeat|while)\b/iy,
    sqlite: withGaps(String.raw`create (?:temp(?:orary)? )?trigger\b`),
};

const matchEnd = (pattern: RegExp, text: string, at: number): number | undefined => {
    pattern.lastIndex = at;
    return pattern.test(text) ? pattern.lastIndex : undefined;
};

/** The commands that send the statement before them, and those that discard it. */
const sending = /^\\(?:[gG]|gx|gset|gexec|gdesc|crosstabview|watch|bind|bind_named|parse|sendpipeline)$/;
const discardings: Partial<Record<Engine, RegExp>> = { pgsql: /^\\(?:r|reset)$/, mysql: /^\\c$/ };

/** MySQL's console accepts `use shop` without a semicolon. */
const useLine = /use[^\S\n]+(?:`[^`\n]+`|[^\s;]+)[^\S\n]*(?=\n|$)/iy;

const knownSigns = new Map<string, Uint8Array>();

/** Returns the characters that may end a statement, and those that start something in which they don't. All others are skipped quickly. */
function signsOf(engine: Engine, delimiter: string): Uint8Array {
    const key = `${engine} ${delimiter.charAt(0)}`;
    const known = knownSigns.get(key);
    if (known) {
        return known;
    }
    const { quotes, isPostgres, isMySql } = lexisOf[engine];
    const signs = new Uint8Array(128);
    const others = `${isPostgres ? "\\$" : ""}${isMySql ? "\\#$" : ""}${endingLines[engine] ? "\n" : ""}`;
    for (const sign of `${quotes}-/${others}${delimiter.charAt(0)}`) {
        signs[sign.charCodeAt(0)] = 1;
    }
    knownSigns.set(key, signs);
    return signs;
}

interface Ending {
    end: number;
    next: number;
    seen?: number;
    endedBy?: Command;
}

/** The slash after a PL/SQL unit belongs to it. */
function endOfUnit(text: string, end: number, next: number, variableMark: string): Ending {
    const line = pastBlanksAndComments(text, next, lexisOf.oracle);
    // There may be a line with only a dot before the slash.
    const seen = lineEnd(text, pastBlanks(text, lineEnd(text, line)));
    const slashEnd = isFirstOnLine(text, line) ? matchEnd(endingLines.oracle!.pattern, text, line) : undefined;
    if (slashEnd === undefined) {
        return { end, next, seen };
    }
    return {
        end,
        next: slashEnd,
        seen,
        endedBy: commandOf(text, "oracle", line, { name: "/", nameEnd: slashEnd, end: slashEnd }, variableMark),
    };
}

/** Finds the end of the statement that starts at a position. Commands inside it are added to the list. */
function endingOf(text: string, engine: Engine, start: number, { delimiter, variableMark }: ConsoleState, commands: Command[]): Ending {
    const endOfUse = engine === "mysql" ? matchEnd(useLine, text, start) : undefined;
    if (endOfUse !== undefined && !text.slice(start, endOfUse).includes(delimiter)) {
        return { end: endOfUse, next: endOfUse };
    }
    const holds = matchEnd(holders[engine], text, start) !== undefined;
    const blocks = holds && delimiter === ";" ? blocksAt(text, start, engine) : undefined;
    const signs = signsOf(engine, delimiter);
    const endingLine = endingLines[engine];
    for (let at = start; at < text.length;) {
        const code = text.charCodeAt(at);
        if (code > 127 || signs[code] === 0) {
            at = blocks ? blocks.pass(text, at) : at + 1;
            continue;
        }
        const sign = text.charAt(at);
        if (text.startsWith(delimiter, at) && !blocks?.isOpen) {
            const next = at + delimiter.length;
            return holds && engine === "oracle"
                ? endOfUnit(text, /^with/i.test(text.slice(start, start + 4)) ? at : next, next, variableMark)
                : { end: at, next };
        } else if (sign === "\n") {
            const line = pastBlanksOnLine(text, at + 1);
            const end = endingLine?.starts.includes(text.charAt(line)) ? matchEnd(endingLine.pattern, text, line) : undefined;
            if (end !== undefined && engine === "mysql") {
                return { end: at, next: at + 1, seen: end + 1 };
            }
            if (end !== undefined) {
                const name = /^go/i.test(text.slice(line, end)) ? "go" : "/";
                return { end: at, next: end, endedBy: commandOf(text, engine, line, { name, nameEnd: end, end }, variableMark) };
            }
            at = line;
        } else if (sign === "\\") {
            const head = commandFinders[engine](text, at);
            const command = head && commandOf(text, engine, at, head, variableMark);
            if (command && (sending.test(command.name) || discardings[engine]?.test(command.name))) {
                const next = behindCommand(text, head, command);
                return { end: at, next, seen: lineEnd(text, next), endedBy: command };
            }
            if (command) {
                commands.push(command);
            }
            at = command && command.name !== "\\;" ? behindCommand(text, head, command) : at + (command ? 2 : 1);
        } else if (blocks) {
            at = blocks.pass(text, at);
        } else {
            at = Math.max(at + 1, quietEnd(text, at, lexisOf[engine]));
        }
    }
    return { end: text.length, next: text.length };
}

/** The first characters of lines between statements that the console removes, since the server would reject them. */
const droppedLines: Partial<Record<Engine, string>> = { mysql: "--", sqlite: "#" };

/** Returns the start of the next piece, after white space, comments and marks that end nothing. */
function nextStart(text: string, from: number, engine: Engine, delimiter: string): number {
    for (let at = from; ;) {
        at = pastBlanksAndComments(text, at, lexisOf[engine]);
        if (text.startsWith(delimiter, at)) {
            at += delimiter.length;
        } else if (text.startsWith(droppedLines[engine] ?? "\0", at) && isFirstOnLine(text, at)) {
            at = lineEnd(text, at);
        } else {
            return at;
        }
    }
}

function statementFrom(text: string, engine: Engine, start: number, state: ConsoleState): ReadPiece {
    const commands: Command[] = [];
    const { end: lastEnd, next, seen = next, endedBy } = endingOf(text, engine, start, state, commands);
    const end = withoutBlanksBehind(text, start, lastEnd);
    const { variableMark } = state;
    const piece: Piece =
        endedBy && discardings[engine]?.test(endedBy.name)
            ? { ...endedBy, start }
            : {
                  kind: "statement",
                  start,
                  end,
                  times: 1,
                  variableMark,
                  ...(endedBy && { endedBy }),
                  ...(commands.length > 0 && { commands }),
              };
    return { piece, next, seen, state };
}

/** Adds the rows after a COPY. */
function withRows(text: string, read: ReadPiece): ReadPiece {
    const { piece, next, state } = read;
    if (!/^\\?copy/i.test(text.slice(piece.start, piece.start + 5)) || !takesRows(text.slice(piece.start, piece.end))) {
        return read;
    }
    const rows = state.hasNoRows ? undefined : rowsBehind(text, next);
    return rows
        ? { piece: { ...piece, rows }, next: lineEnd(text, rows.end), seen: lineEnd(text, rows.end), state }
        : { ...read, seen: Infinity, state: { ...state, hasNoRows: true } };
}

/** Reads a script's next statement or command. */
export const readStatement =
    (engine: Engine): ReadNext =>
    (text, from, state) => {
        const start = nextStart(text, from, engine, state.delimiter);
        if (start >= text.length) {
            return undefined;
        }
        const mayBeCommand = engine === "pgsql" || isFirstOnLine(text, start);
        const head = mayBeCommand ? commandFinders[engine](text, start) : undefined;
        if (!head) {
            const read = statementFrom(text, engine, start, state);
            return engine === "pgsql" ? withRows(text, read) : read;
        }
        const piece = commandOf(text, engine, start, head, state.variableMark);
        const next = behindCommand(text, head, piece);
        // A quote that is closed later on the line makes the arguments longer.
        const read = { piece, next, seen: lineEnd(text, next), state: stateBehind(piece, state) };
        return engine === "pgsql" ? withRows(text, read) : read;
    };
