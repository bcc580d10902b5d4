import type { EngineId } from "./engines.ts";
import { plainCode, tokensOf, type Token } from "./plainCode.ts";

/** A name where it is used, or any other word: only a server's grammar can tell them apart. */
export interface NameInCode {
    /** Its parts: "Shop"."order" has two. In PostgreSQL they are as the server looks them up, elsewhere as they are written. */
    path: string[];
    /** It stands in quotes, so it is no word of the grammar. */
    isQuoted: boolean;
    /** Whether a bracket follows. Some servers look for another function when there is a blank in between. */
    call?: "close" | "apart";
    /** The word or sign in front, in small letters. */
    behind?: string;
}

export interface NamesInCode {
    names: NameInCode[];
    /** Signs that stand together. */
    operators: string[];
    /** All columns of something may be asked for at once: any star counts, except that of count(*). */
    hasStar: boolean;
}

/** Only these letters change their case everywhere. */
const small = (name: string): string => name.replaceAll(/[A-Z]+/g, (capitals) => capitals.toLowerCase());

function nameOf({ kind, text }: Token, engine: EngineId): string {
    if (kind === "word") {
        return engine === "pgsql" ? small(text) : text;
    }
    const close = text.at(-1)!;
    return text.slice(1, -1).replaceAll(close + close, close);
}

const isOperator = /^[^.,;()[\]]$/;

/** All names and operators of a text, whatever they mean there. Nothing where a server might read the text in another way. */
export function namesIn(text: string, engine: EngineId): NamesInCode | undefined {
    const plain = plainCode(text, engine);
    const tokens = plain === undefined ? undefined : tokensOf(plain, engine);
    // Names that are written in codes.
    if (!tokens || tokens.some((token) => token.kind === "name" && /^[uU]&/.test(token.text))) {
        return undefined;
    }
    const names: NameInCode[] = [];
    const operators: string[] = [];
    let hasStar = false;
    let behind: string | undefined;
    let isAfterDot = false;
    for (const [at, token] of tokens.entries()) {
        const { kind, text: own } = token;
        if (kind === "gap") {
            continue;
        }
        if (kind === "word" || kind === "name") {
            const owner = isAfterDot ? names.pop() : undefined;
            const next = tokens[at + 1];
            const call = next?.text === "(" ? "close" : next?.kind === "gap" && tokens[at + 2]?.text === "(" ? "apart" : undefined;
            names.push({
                path: [...(owner?.path ?? []), nameOf(token, engine)],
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
        isAfterDot = own === "." && kind === "sign";
        if (!isAfterDot) {
            behind = kind === "word" || kind === "sign" ? small(own) : "";
        }
    }
    return { names, operators: [...new Set(operators)], hasStar };
}
