import type { EngineId } from "../../language/engines.ts";
import { wordsIn, type Word } from "../../language/reader/index.ts";

const isValue = ({ kind, key }: Word): boolean => kind === "string" || (kind === "word" && /^\d/.test(key));

/** Whether a secret follows these words. It may be without quotes or in the quotes of a name, and goes on to the end of the statement. */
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
            // The console's command "connect scott/tiger".
            || (/^CONN(?:ECT)?$/.test(key) && words[at + 2]?.key === "/"))
    );
}

/** Connection strings for other servers contain the password in one text: 'host "north", password "..."', "postgres://anna:...@north". */
const holdsSecret = (value: string): boolean => /(?:password|pwd|secret\w*|sig)(?:\s*=|\s+["'])|:\/\/[^\s/:@]*:[^\s@]+@/i.test(value);

/** Returns the white space between two words, without comments. */
const blanksOf = (gap: string): string => (gap.trim() === "" ? gap : gap.includes("\n") ? "\n" : " ");

/**
 * Returns a text with an ellipsis in place of each value, since any value may be a secret or personal data. The result isn't valid SQL, so
 * that nobody writes ellipses into a table by mistake. Passwords are removed even if all other values are kept.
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
            // A number such as "1.5" is split into two values and a dot, but gets only one ellipsis.
            shown = shown.endsWith("….") && words[at - 1]!.end === start ? shown.slice(0, -1) : `${shown}…`;
        } else {
            shown += text.slice(start, end);
        }
    }
    return (shown + between(from)).trim();
}
