import type { EngineId } from "../engines.ts";
import { lineEnd, pastBlanksOnLine, withoutBlanksBehind } from "./blanks.ts";
import type { CommandHead } from "./consoles.ts";
import type { Command, Piece } from "./pieces.ts";

const joinsLines = /-[^\S\n]*(?=\n)/g;

/** Returns the end of a command's line. */
function commandEnd(text: string, start: number, engine: EngineId): number {
    const end = lineEnd(text, start);
    return engine === "oracle" ? joinedEnd(text, start, end) : end;
}

/** In SQL*Plus, a hyphen at the end of a line joins the next one. */
function joinedEnd(text: string, start: number, firstEnd: number): number {
    let from = start;
    let end = firstEnd;
    while (end < text.length && text.charAt(withoutBlanksBehind(text, from, end) - 1) === "-") {
        from = end + 1;
        end = lineEnd(text, from);
    }
    return end;
}

/** Commands for which a semicolon at the end has a meaning. */
const keepsSemicolon = /^(?:delimiter$|prompt$|\\)/;

export function commandOf(text: string, engine: EngineId, start: number, head: CommandHead, variableMark: string): Command {
    const { name, nameEnd, end: lastEnd = commandEnd(text, start, engine) } = head;
    const end = withoutBlanksBehind(text, nameEnd, lastEnd);
    const argumentsStart = Math.min(pastBlanksOnLine(text, nameEnd), end);
    const written = text.slice(argumentsStart, end);
    const joined = engine === "oracle" ? written.replaceAll(joinsLines, (hyphen) => " ".repeat(hyphen.length)) : written;
    return {
        kind: "command",
        start,
        end,
        name,
        arguments: keepsSemicolon.test(name) ? joined : joined.replace(/\s*;$/, ""),
        argumentsStart,
        variableMark,
    };
}

/** Returns where reading continues after a command. */
export const behindCommand = (text: string, { end }: CommandHead, command: Command): number => end ?? lineEnd(text, command.end);

/** Returns a piece's text with spaces in place of the commands inside it, or with a string for a command that inserts a file. */
export function withoutCommands(script: string, piece: Piece): string {
    let code = "";
    let at = piece.start;
    for (const { start, end, name } of (piece.kind === "statement" && piece.commands) || []) {
        code += script.slice(at, start) + (name === ":r" ? "''" : "").padEnd(end - start);
        at = end;
    }
    return code + script.slice(at, piece.end);
}
