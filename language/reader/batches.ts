import { lineEnd, pastBlanks, pastBlanksAndComments, pastBlanksOnLine, withoutBlanksBehind } from "./blanks.ts";
import { commandOf } from "./commands.ts";
import { commandFinders } from "./consoles.ts";
import { lexisOf } from "./lexes.ts";
import type { Command } from "./pieces.ts";
import { commentEnd, quietEnd } from "./quietStretches.ts";
import type { ReadNext } from "./readPiece.ts";

const lexis = lexisOf.mssql;
const variableMark = "$(";

/** Returns the position after spaces and comments on a line. If a comment spans several lines, that is the line where it ends. */
function pastMargin(text: string, from: number): number {
    for (let at = pastBlanksOnLine(text, from); ;) {
        const end = text.startsWith("/*", at) ? commentEnd(text, at, lexis) : Infinity;
        if (end === Infinity) {
            return at;
        }
        at = pastBlanksOnLine(text, end);
    }
}

interface Separator {
    command: Command;
    /** The start of the next batch. */
    next: number;
    seen: number;
}

const go = /go(?!\w)/iy;
const digits = /\d*/y;

/**
 * Returns the GO at the first word of a line. Only a count, comments and a semicolon may be on the same line. SQL Server's own tools refuse
 * the semicolon, but if the line were sent, a procedure before it could contain the rest of the script.
 */
function separatorAt(text: string, at: number): Separator | undefined {
    go.lastIndex = at;
    if (!go.test(text)) {
        return undefined;
    }
    const nameEnd = at + 2;
    const margin = pastMargin(text, nameEnd);
    // A comment that spans several lines ends the line with the GO.
    digits.lastIndex = text.slice(nameEnd, margin).includes("\n") ? nameEnd : margin;
    const [count] = digits.exec(text)!;
    const end = count === "" ? nameEnd : digits.lastIndex;
    const close = pastMargin(text, end);
    const isClosed = text.charAt(close) === ";" && !text.slice(end, close).includes("\n");
    const behind = isClosed ? close + 1 : end;
    const rest = pastMargin(text, behind);
    const spansLines = text.slice(behind, rest).includes("\n");
    const restOfLine = text.startsWith("--", rest) ? lineEnd(text, rest) : rest;
    if (!spansLines && restOfLine < text.length && text.charAt(restOfLine) !== "\n") {
        return undefined;
    }
    const command = commandOf(text, "mssql", at, { name: "go", nameEnd: end - count.length, end }, variableMark);
    return { command, next: spansLines ? behind : restOfLine, seen: rest + 2 };
}

/** Returns the start of the line that begins at a position, or that a comment from there leads to. */
function nextLineFrom(text: string, at: number, end: number): number | undefined {
    const isLine = text.charAt(at) === "\n" || (text.startsWith("/*", at) && text.slice(at, end).includes("\n"));
    return isLine ? pastMargin(text, end) : undefined;
}

/** Returns the first word of the next line, or undefined at the end of the text. */
function nextLine(text: string, from: number): number | undefined {
    for (let at = from; at < text.length;) {
        const code = text.charCodeAt(at);
        // Not one of the relevant characters: line break " ' - / [
        if (code > 91 || (code !== 10 && code !== 34 && code !== 39 && code !== 45 && code !== 47 && code !== 91)) {
            at++;
            continue;
        }
        const end = Math.max(at + 1, quietEnd(text, at, lexis));
        const line = end === Infinity ? undefined : nextLineFrom(text, at, end);
        if (line !== undefined) {
            return line;
        }
        at = end;
    }
    return undefined;
}

interface Batch {
    end: number;
    /** The start of the next batch. */
    next: number;
    seen: number;
    commands: Command[];
    endedBy?: Command;
}

const isExitWithQuery = ({ name, arguments: given }: Command): boolean => name === ":exit" && given.startsWith("(");

/** Reads a batch up to the command that ends it. */
function batchFrom(text: string, from: number): Batch {
    const commands: Command[] = [];
    let at = from;
    for (let line: number | undefined = from; line !== undefined; line = nextLine(text, at)) {
        at = line;
        const separator = separatorAt(text, line);
        if (separator) {
            const { command, next, seen } = separator;
            return { end: line, next, seen: Math.max(seen, next), commands, endedBy: command };
        }
        const head = commandFinders.mssql(text, line);
        if (head) {
            at = lineEnd(text, line);
            const command = commandOf(text, "mssql", line, head, variableMark);
            if (command.name === ":reset") {
                return { end: line, next: at, seen: at, commands, endedBy: command };
            }
            commands.push(command);
            if (isExitWithQuery(command)) {
                return { end: at, next: at, seen: at, commands };
            }
        }
    }
    return { end: text.length, next: text.length, seen: text.length, commands };
}

/** Reads a script's next batch, or an SQLCMD command before it. */
export const readBatch: ReadNext = (text, from, state) => {
    let firstVisible = pastBlanks(text, from);
    let at = pastBlanksAndComments(text, firstVisible, lexis);
    for (let separator = separatorAt(text, at); separator; separator = separatorAt(text, at)) {
        firstVisible = pastBlanks(text, separator.next);
        at = pastBlanksAndComments(text, firstVisible, lexis);
    }
    if (at >= text.length) {
        return undefined;
    }
    const head = commandFinders.mssql(text, at);
    const command = head && commandOf(text, "mssql", at, head, variableMark);
    // A file's text and the query of an EXIT belong to the batch that they start.
    if (command && command.name !== ":r" && !isExitWithQuery(command)) {
        const next = lineEnd(text, at);
        return { piece: command, next, seen: next, state };
    }
    const { end, next, seen, commands, endedBy } = batchFrom(text, at);
    if (endedBy?.name === ":reset") {
        // This command discards everything before it.
        return { piece: { ...endedBy, start: firstVisible }, next, seen, state };
    }
    return {
        piece: {
            kind: "statement",
            start: firstVisible,
            end: withoutBlanksBehind(text, firstVisible, end),
            times: Number(endedBy?.arguments || 1),
            variableMark,
            ...(endedBy && { endedBy }),
            ...(commands.length > 0 && { commands }),
        },
        next,
        seen,
        state,
    };
};
