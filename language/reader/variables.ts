import type { EngineId } from "../engines.ts";
import type { Piece, Span } from "./pieces.ts";
import { withoutCommands } from "./commands.ts";
import { lexisOf } from "./lexes.ts";
import { quietStretches } from "./quietStretches.ts";

/** A variable that a console replaces before it sends or carries out a piece. */
export interface Variable extends Span {
    name: string;
    /** How the value is written: as it is, as a string, as a quoted name, or only whether there is one. */
    form: "plain" | "string" | "name" | "existence";
    /** Whether later pieces get the same value without asking, as for `&&x`. */
    isKept: boolean;
    /** Whether the variable is inside a string, where it may be plain text. */
    isInString: boolean;
    /** Whether it directly follows other text in a psql command, as in `\set t sales:year`. It is plain text unless it is defined. */
    isInWord?: true;
}

const escaped = (text: string): string => text.replaceAll(/[$()*+.?[\\\]^{|}]/g, "\\$&");

const psqlName = String.raw`[\p{L}\w]+`;
const psqlVariable = String.raw`(?:(['"])(${psqlName})\1|(\{)\?(${psqlName})\}|()((?!\d)${psqlName}))`;

/** The groups are the mark of a form, and the name. */
const patterns: Record<string, RegExp> = {
    "$(": /\$\(()(\w+)\)/g,
    // Excludes casts and the bounds of an array, such as `a[low_:high]`. `sales_:year`, however, is a table for each year.
    ":": new RegExp(String.raw`(?<![^\W_]|[:)\]]):(?<!\[[^\][]{0,100}_:)${psqlVariable}`, "gu"),
};
const inPsqlCommand = new RegExp(`:${psqlVariable}`, "gu");
const endsWord = /[^\W_]|[:)\]]/;

const forms: Record<string, Variable["form"]> = { "'": "string", '"': "name", "{": "existence" };

/**
 * Returns the variables in a piece, wherever its console would fill them in. Comments don't count, except for hints. Neither do commands
 * inside a statement, which are separate pieces.
 */
export function variablesIn(script: string, engine: EngineId, piece: Piece): Variable[] {
    const { start, variableMark: mark } = piece;
    const text = withoutCommands(script, piece);
    if (mark === "" || !text.includes(mark) || (piece.kind === "command" && piece.name === "remark")) {
        return [];
    }
    const isPsqlCommand = engine === "pgsql" && piece.kind === "command";
    const pattern = isPsqlCommand
        ? inPsqlCommand
        : (patterns[mark] ?? new RegExp(`${escaped(mark)}()(${escaped(mark)}?[\\p{L}\\w#$]+)\\.?`, "gu"));
    const quiet = quietStretches(text, lexisOf[engine]);
    let next = 0;
    return Array.from(text.matchAll(pattern)).flatMap((found) => {
        const at = found.index;
        while (next < quiet.length && quiet[next]!.end <= at) {
            next++;
        }
        const around = next < quiet.length && quiet[next]!.start < at ? quiet[next]! : undefined;
        const isComment = around !== undefined && /[-/]/.test(text.charAt(around.start));
        const isHint = isComment && text.startsWith("/*+", around.start);
        const isInString = around !== undefined && !isComment;
        if ((isComment && !isHint) || (isInString && engine === "pgsql")) {
            return [];
        }
        const [sign = "", name = ""] = found.slice(1).filter((group) => group !== undefined);
        const isKept = name.startsWith(mark);
        return [
            {
                start: start + at,
                end: start + at + found[0].length,
                name: isKept ? name.slice(mark.length) : name,
                form: forms[sign] ?? "plain",
                isKept,
                isInString,
                ...(isPsqlCommand && endsWord.test(text.charAt(at - 1)) && { isInWord: true as const }),
            },
        ];
    });
}
