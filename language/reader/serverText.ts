import type { EngineId } from "../engines.ts";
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

interface Replacement extends Span {
    text: string;
}

const hyphenAtLineEnd = /-(?=[^\S\n]*\n)/g;
/** A minus needs something in front of it that is a value, and something behind it. */
const opensValue = /^[(,=<>|+*/]?$/;
const endsValue = /^\s*(?:$|[),;]|(?:from|where|and|or|order|group|having|union|then|else|end|as|on|values|into|set)\b)/i;

/** The hyphens that only join lines. The console of Oracle drops all at a line's end; here a minus stays one. */
function lineJoins(text: string): Replacement[] {
    const hyphens = Array.from(text.matchAll(hyphenAtLineEnd), ({ index }) => index);
    const quiet = hyphens.length > 0 ? quietStretches(text, lexisOf.oracle) : [];
    let next = 0;
    return hyphens
        .filter((at) => {
            while (next < quiet.length && quiet[next]!.end <= at) {
                next++;
            }
            const isCode = next >= quiet.length || quiet[next]!.start > at;
            const before = text.charAt(withoutBlanksBehind(text, 0, at) - 1);
            return isCode && (opensValue.test(before) || endsValue.test(text.slice(at + 1, at + 100)));
        })
        .map((start) => ({ start, end: start + 1, text: " " }));
}

const quoted = (value: string, quote: string): string => `${quote}${value.replaceAll(quote, quote + quote)}${quote}`;

function written({ form }: Variable, value: string | undefined): string | undefined {
    if (form === "existence") {
        return value === undefined ? "FALSE" : "TRUE";
    }
    if (value === undefined || form === "plain") {
        return value;
    }
    const hasBackslash = form === "string" && value.includes("\\");
    return hasBackslash ? ` E${quoted(value.replaceAll("\\", "\\\\"), "'")}` : quoted(value, form === "string" ? "'" : '"');
}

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
    const commands = isCommand ? [] : (piece.commands ?? []);
    const replacements: Replacement[] = [
        ...variablesIn(script, engine, piece).map((variable) => {
            const { start, end } = variable;
            return { start, end, text: written(variable, valueOf(variable)) ?? script.slice(start, end) };
        }),
        ...commands.map((command) => ({ start: command.start, end: command.end, text: insteadOf(command) })),
        ...(engine === "oracle" && !isCommand ? lineJoins(own) : []).map((join) => ({
            ...join,
            start: join.start + start,
            end: join.end + start,
        })),
    ].toSorted((one, other) => one.start - other.start);

    let text = "";
    let at = start;
    /** Where parts of the text begin, there and in the script. */
    const parts: { place: number; offset: number; isWritten: boolean }[] = [];
    for (const { start: from, end, text: value } of replacements) {
        parts.push({ place: text.length, offset: at, isWritten: true }, { place: text.length + from - at, offset: from, isWritten: false });
        text += own.slice(at - start, from - start) + value;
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
