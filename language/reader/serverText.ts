import type { EngineId } from "../engines.ts";
import { quotedName } from "../sqlNames.ts";
import { quotedText } from "../sqlTexts.ts";
import { withoutBlanksBehind } from "./blanks.ts";
import { lexisOf } from "./lexes.ts";
import type { Command, Piece, Span } from "./pieces.ts";
import { quietStretches } from "./quietStretches.ts";
import { variablesIn, type Variable } from "./variables.ts";

export interface ServerText {
    text: string;
    /** Converts a position in the text to one in the script. */
    offsetOf: (place: number) => number;
}

const hyphenAtLineEnd = /-(?=[^\S\n]*\n)/g;
/** A minus needs a value before it and something after it. */
const opensValue = /^[(,=<>|+*/]?$/;
const endsValue = /^\s*(?:$|[),;]|(?:from|where|and|or|order|group|having|union|then|else|end|as|on|values|into|set)\b)/i;

/** Returns the hyphens that only join lines. Oracle's console removes every hyphen at the end of a line, but a minus is kept here. */
function lineJoins(text: string): number[] {
    const hyphens = Array.from(text.matchAll(hyphenAtLineEnd), ({ index }) => index);
    const quiet = hyphens.length > 0 ? quietStretches(text, lexisOf.oracle) : [];
    let next = 0;
    return hyphens.filter((at) => {
        while (next < quiet.length && quiet[next]!.end <= at) {
            next++;
        }
        const isCode = next >= quiet.length || quiet[next]!.start > at;
        const before = text.charAt(withoutBlanksBehind(text, 0, at) - 1);
        return isCode && (opensValue.test(before) || endsValue.test(text.slice(at + 1, at + 100)));
    });
}

/** Returns the parts that the console removes from a statement or from its own arguments, in order. A variable is replaced by its value. */
export function consoleParts(script: string, engine: EngineId, piece: Piece): (Span & { variable?: Variable; command?: Command })[] {
    const joins = engine === "oracle" && piece.kind === "statement" ? lineJoins(script.slice(piece.start, piece.end)) : [];
    return [
        ...variablesIn(script, engine, piece).map((variable) => ({ start: variable.start, end: variable.end, variable })),
        ...((piece.kind === "statement" && piece.commands) || []).map((command) => ({ start: command.start, end: command.end, command })),
        ...joins.map((at) => ({ start: piece.start + at, end: piece.start + at + 1 })),
    ].toSorted((one, other) => one.start - other.start);
}

function written({ form }: Variable, value: string | undefined): string | undefined {
    if (form === "existence") {
        return value === undefined ? "FALSE" : "TRUE";
    }
    if (value === undefined || form === "plain") {
        return value;
    }
    const hasBackslash = form === "string" && value.includes("\\");
    return hasBackslash
        ? ` E${quotedText("pgsql", value.replaceAll("\\", "\\\\"))}`
        : form === "string"
          ? quotedText("pgsql", value)
          : quotedName("pgsql", value);
}

/** Separates a variable's value from the quotes next to it. */
export const wordJoint = "\0";

/** Returns a text as a part of a word that psql reads as exactly this text. */
const psqlQuoted = (text: string): string => `${wordJoint}'${text.replaceAll(/[\\']/g, "\\$&")}'${wordJoint}`;

/**
 * Returns a statement as it goes to the server, or the arguments of a command. Variables are filled in, and commands inside a statement are
 * removed or replaced. A variable without a value stays as it is.
 */
export function serverText(
    script: string,
    engine: EngineId,
    piece: Piece,
    valueOf: (variable: Variable) => string | undefined = () => undefined,
    insteadOf: (command: Command) => string = () => "",
): ServerText {
    const isCommand = piece.kind === "command";
    const start = isCommand ? piece.argumentsStart : piece.start;
    const own = isCommand ? piece.arguments : script.slice(start, piece.end);
    let text = "";
    let at = start;
    /** The starts of the parts, in the new text and in the script. */
    const parts: { place: number; offset: number; isWritten: boolean }[] = [];
    for (const { start: from, end, variable, command } of consoleParts(script, engine, piece)) {
        const found = variable && written(variable, valueOf(variable));
        // In a psql command, a value stays a single word, whatever it contains.
        const value = found !== undefined && isCommand && engine === "pgsql" ? psqlQuoted(found) : found;
        const instead = value ?? (variable ? script.slice(from, end) : command ? insteadOf(command) : "");
        parts.push({ place: text.length, offset: at, isWritten: true }, { place: text.length + from - at, offset: from, isWritten: false });
        text += own.slice(at - start, from - start) + instead;
        at = end;
    }
    parts.push({ place: text.length, offset: at, isWritten: true });
    text += own.slice(at - start);
    return {
        text,
        offsetOf(place) {
            const part = parts.findLast((one) => one.place <= place) ?? parts[0]!;
            return part.isWritten ? part.offset + place - part.place : part.offset;
        },
    };
}
