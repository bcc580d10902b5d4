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
    /** Where a place in it stands in the script. */
    offsetOf: (place: number) => number;
}

const hyphenAtLineEnd = /-(?=[^\S\n]*\n)/g;
/** A minus needs something in front of it that is a value, and something behind it. */
const opensValue = /^[(,=<>|+*/]?$/;
const endsValue = /^\s*(?:$|[),;]|(?:from|where|and|or|order|group|having|union|then|else|end|as|on|values|into|set)\b)/i;

/** The hyphens that only join lines. The console of Oracle drops all at a line's end; here a minus stays one. */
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

/** What the console takes out of a statement or its own arguments, in the order of the text. It puts a value in the place of a variable. */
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

/** Parts what a variable says from the quotes beside it. */
export const wordJoint = "\0";

/** A text as a part of a word that says just this to psql. */
const psqlQuoted = (text: string): string => `${wordJoint}'${text.replaceAll(/[\\']/g, "\\$&")}'${wordJoint}`;

/**
 * What the server gets of a statement, or the arguments of a command: variables are filled in, and commands that stand amid
 * a statement are left out, or something else stands there. A variable without a value stays as it is written.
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
    /** Where parts of the text begin, there and in the script. */
    const parts: { place: number; offset: number; isWritten: boolean }[] = [];
    for (const { start: from, end, variable, command } of consoleParts(script, engine, piece)) {
        const found = variable && written(variable, valueOf(variable));
        // In a command of psql a value stays one word, whatever it holds.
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
