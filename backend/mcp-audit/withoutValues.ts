import type { EngineId } from "../../language/engines.ts";
import { wordsIn, type Word } from "../../language/reader/index.ts";

const isValue = ({ kind, key }: Word): boolean => kind === "string" || (kind === "word" && /^\d/.test(key));

/** Behind these, secrets stand without quotes or in those of a name, up to the statement's end. */
function beginsSecret(words: readonly Word[], at: number): boolean {
    const { kind, key } = words[at]!;
    const next = words[at + 1];
    return (
        kind === "word"
        && (key === "IDENTIFIED"
            || (/^(?:\w*PASSWORD|PWD|SECRET)$/.test(key) && (next?.key === "=" || next?.kind === "string"))
            // MySQL's "set password for pat = ...", and SQL Server's older procedures.
            || (key === "PASSWORD" && words[at - 1]?.key === "SET")
            || /^SP_(?:ADDLOGIN|PASSWORD|ADDLINKEDSRVLOGIN|ADDAPPROLE|SETAPPROLE)$/.test(key)
            // The console's command: "connect scott/tiger".
            || (/^CONN(?:ECT)?$/.test(key) && words[at + 2]?.key === "/"))
    );
}

/** What leads to another server has its password in one text: 'host "north", password "..."', "postgres://anna:...@north". */
const holdsSecret = (value: string): boolean => /(?:password|pwd|secret\w*|sig)(?:\s*=|\s+["'])|:\/\/[^\s/:@]*:[^\s@]+@/i.test(value);

/** Comments are gone. */
const blanksOf = (gap: string): string => (gap.trim() === "" ? gap : gap.includes("\n") ? "\n" : " ");

/**
 * A text with an ellipsis in place of each value: any of them may be a secret or somebody's data. What is left runs
 * nowhere, so that nobody writes ellipses into a table by mistake. Passwords go even where all else is kept.
 */
export function withoutValues(text: string, engine: EngineId, goes: "values" | "passwords" = "values"): string {
    const words = wordsIn(text, engine);
    const between = (start: number, end?: number): string =>
        goes === "values" ? blanksOf(text.slice(start, end)) : text.slice(start, end);
    let shown = "";
    let from = 0;
    for (let at = 0; at < words.length; at++) {
        const { start, end } = words[at]!;
        shown += between(from, start);
        from = end;
        if (beginsSecret(words, at)) {
            const next = words.findIndex(({ key, kind }, later) => later > at && kind === "sign" && key === ";");
            shown += `${text.slice(start, end)} …`;
            from = next < 0 ? text.length : words[next]!.start;
            at = next < 0 ? words.length : next - 1;
        } else if (goes === "values" ? isValue(words[at]!) : words[at]!.kind === "string" && holdsSecret(text.slice(start, end))) {
            // "1.5" are two words and a sign.
            shown = shown.endsWith("….") && words[at - 1]!.end === start ? shown.slice(0, -1) : `${shown}…`;
        } else {
            shown += text.slice(start, end);
        }
    }
    return (shown + between(from)).trim();
}
