import type { Message } from "../sessions/engineSession.ts";

/** An error or notice of the server. */
export interface PgsqlNotice {
    message?: string | undefined;
    severity?: string | undefined;
    code?: string | undefined;
    detail?: string | undefined;
    hint?: string | undefined;
    where?: string | undefined;
    /** In code points, from 1. */
    position?: string | undefined;
    internalQuery?: string | undefined;
}

const word = /^(?:[\p{L}\p{N}_$]+|"[^"]*"?|'[^']*'?|[^\s])/u;

/** Returns the position of an error: from the server's position to the end of the word there. */
function placeIn(text: string, position: string): Message["place"] {
    const from = [...text].slice(0, Number(position) - 1).join("").length;
    return { from, to: from + (word.exec(text.slice(from))?.[0].length ?? 0) };
}

const cancelled = "57014";

/** Whether the server ends the session after this error. */
export const isFatal = ({ severity = "" }: PgsqlNotice): boolean => severity === "FATAL" || severity === "PANIC";

export function pgsqlMessage(notice: PgsqlNotice, statement: string): Message {
    const { message = "", severity = "ERROR", code, detail, hint, where, position, internalQuery } = notice;
    const isError = /^(ERROR|FATAL|PANIC)$/.test(severity);
    // For an error in a parameter, the server only reports its number.
    const place = isError && !where?.startsWith("unnamed portal parameter") && where;
    const more = [detail, hint, internalQuery && `In: ${internalQuery}`, place].filter(Boolean).join("\n");
    return {
        severity: isError ? "error" : severity === "WARNING" ? "warning" : "info",
        text: code === cancelled && /user request/.test(message) ? "Cancelled." : message,
        ...(code && code !== "00000" && { code }),
        ...(more && { detail: more }),
        ...(position && { place: placeIn(statement, position) }),
    };
}
