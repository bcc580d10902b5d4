import type { EngineId } from "./engines.ts";
import { plainCode, tokensOf, type Token } from "./plainCode.ts";

/** A name in use, or any other word: only a server's grammar can tell them apart. */
export interface NameInCode {
    /**
     * The parts of the name: "Shop"."order" has two. A part is empty if it is left out, as in shop..orders, or isn't a name, as in (a).b.
     * For PostgreSQL they are in the form that the server looks up, for other engines as written.
     */
    path: string[];
    /** Whether the name is in quotes, so that it can't be a keyword. */
    isQuoted: boolean;
    /** Whether a parenthesis follows. Some servers look for another function if there is a space before it. */
    call?: "close" | "apart";
    /** The previous word or operator, in lower case. */
    behind?: string;
}

export interface NamesInCode {
    names: NameInCode[];
    /** Operators of one or more characters. */
    operators: string[];
    /** Whether the text may ask for all columns of something. Every star counts, except the one in count(*). */
    hasStar: boolean;
}

/** Only these letters have the same lower case on all servers. */
const small = (name: string): string => name.replaceAll(/[A-Z]+/g, (capitals) => capitals.toLowerCase());

function nameOf({ kind, text }: Token, engine: EngineId): string {
    if (kind === "word") {
        return engine === "pgsql" ? small(text) : text;
    }
    const close = text.at(-1)!;
    return text.slice(1, -1).replaceAll(close + close, close);
}

const isOperator = /^[^.,;()[\]]$/;

/** Returns all names and operators in a text, whatever they mean there. Returns undefined if a server might read the text differently. */
export function namesIn(text: string, engine: EngineId): NamesInCode | undefined {
    const plain = plainCode(text, engine);
    // The only comments left are hints behind SELECT.
    const tokens = plain === undefined ? undefined : tokensOf(plain, engine)?.filter(({ kind }) => kind !== "comment");
    // Names with Unicode escapes.
    if (!tokens || tokens.some((token) => token.kind === "name" && /^[uU]&/.test(token.text))) {
        return undefined;
    }
    const names: NameInCode[] = [];
    const operators: string[] = [];
    let hasStar = false;
    let behind: string | undefined;
    /** The number of points before this token. */
    let points = 0;
    for (const [at, token] of tokens.entries()) {
        const { kind, text: own } = token;
        if (kind === "gap") {
            continue;
        }
        if (kind === "word" || kind === "name") {
            const isOwned = points > 0 && /^(?:word|name)$/.test(tokens[at - points - 1]!.kind);
            const owner = isOwned ? names.pop() : undefined;
            const left = Array.from({ length: isOwned ? points - 1 : points }, () => "");
            let next = at + 1;
            while (tokens[next]?.kind === "gap") {
                next++;
            }
            const call = tokens[next]?.text !== "(" ? undefined : next === at + 1 ? "close" : "apart";
            names.push({
                path: [...(owner?.path ?? []), ...left, nameOf(token, engine)],
                isQuoted: kind === "name",
                call,
                behind: owner ? owner.behind : behind,
            });
        } else if (kind === "sign" && isOperator.test(own)) {
            if (tokens[at - 1]?.kind === "sign" && isOperator.test(tokens[at - 1]!.text)) {
                operators.push(operators.pop()! + own);
            } else {
                operators.push(own);
            }
        }
        hasStar ||= own === "*" && behind !== "(";
        points = own === "." ? points + 1 : 0;
        if (points === 0) {
            behind = kind === "word" || kind === "sign" ? small(own) : "";
        }
    }
    return { names, operators: [...new Set(operators)], hasStar };
}
