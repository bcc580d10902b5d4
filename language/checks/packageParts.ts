import type { ParsedScript } from "../../grammars/common/parse.ts";

/** "CREATE PACKAGE BODY AS" makes no body, but a package whose name is BODY. */
const packageBody = /^create\b[^;]{0,60}\bpackage\s+body\s+(?!(?:as|is)\b)/i;

/** Most likely the beginning of a routine of the package, and not of one inside another: those stand further in. */
function routineStarts(text: string): number[] {
    const [, margin] = /\n([ \t]*)(?:procedure|function)\b/i.exec(text) ?? [];
    return margin === undefined
        ? []
        : Array.from(text.matchAll(new RegExp(`\\n${margin}(?:procedure|function)\\b`, "gi")), ({ index }) => index + 1);
}

/**
 * Tells of a package body whether it has no mistake, by its routines, each of which is parsed on its own; nothing of another
 * text. Those that have not changed since the last time are not parsed again: a key press in a long package costs one routine.
 * Where a routine has a mistake, or begins elsewhere than its lines show, only the parser can tell from the whole.
 */
export function packageChecker(parse: (text: string) => ParsedScript): (text: string) => boolean | undefined {
    /** Whether the parts of the last package are sound. */
    let known = new Map<string, boolean>();
    return (text) => {
        const starts = packageBody.test(text) ? routineStarts(text) : [];
        if (starts.length < 2) {
            return undefined;
        }
        const last = starts.at(-1)!;
        const routines = starts
            .slice(0, -1)
            .map((start, index) => `CREATE PACKAGE BODY p IS\n${text.slice(start, starts[index + 1])}\nEND;`);
        const parts = [`${text.slice(0, starts[0])}\nEND;`, ...routines, `CREATE PACKAGE BODY p IS\n${text.slice(last)}`];
        known = new Map(parts.map((part) => [part, known.get(part) ?? parse(part).errors.length === 0]));
        return parts.every((part) => known.get(part));
    };
}
