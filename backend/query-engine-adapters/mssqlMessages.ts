import type { Message, Place } from "../sessions/engineSession.ts";
import { beforeFirstWord } from "./firstWord.ts";
import { placeOfText, placeOfWord, type lineFinder } from "./places.ts";

/** A message as the server sends it. */
export interface MssqlNotice {
    number: number;
    /** A number that the error's author chose. */
    state: number;
    /** The severity: up to 10, the message is only information. */
    class: number;
    message: string;
    /** Empty outside of procedures, functions and triggers. */
    procName: string;
    /** Counted from 1, in the batch or in the procedure. If the batch creates the procedure, both are the same. */
    lineNumber: number;
}

/** A changed database or language, and after each error, that its statement has been terminated. */
const unasked = new Set([5701, 5703, 3621]);
/** A variable or table variable that the batch doesn't declare. */
const undeclared = new Set([137, 1087]);
/** Numbers from here on are defined by users. */
const firstOwnNumber = 50_000;

/** A script sends a message with this state to end itself, for instance before it drops a column with data. */
const endingState = 127;

/** Whether the message is an error. */
export const isFailure = ({ class: severity, number, state }: MssqlNotice): boolean =>
    severity > 10 || (state === endingState && number >= firstOwnNumber);

/** In UTF-16 units. A word in a later line of the statement is only searched for this far. */
const longestStatement = 5000;

/**
 * Returns the position of the word that the message names, if it is in that line or in the statement that begins there; otherwise that of
 * the line.
 */
function placeIn(text: string, startOf: ReturnType<typeof lineFinder>, line: number, message: string): Place | undefined {
    const [from, to] = [startOf(line), startOf(line + 1)];
    const named = /["']([^"']+)["']/.exec(message)?.[1]?.split(".").at(-1) ?? "";
    return placeOfWord(text, named, from, to) ?? placeOfWord(text, named, from, from + longestStatement) ?? placeOfText(text, from, to);
}

const definition = new RegExp(String.raw`${beforeFirstWord}(?:create|alter)\s+(?:or\s+alter\s+)?(?:proc|function|trigger|view)`, "i");

/** Whether the batch creates or changes this procedure, function, trigger or view. Such a batch does nothing else. */
const defines = (text: string, procName: string): boolean =>
    definition.test(text) && text.toLowerCase().includes(procName.split(".").at(-1)!.toLowerCase());

/** Returns undefined for messages that only repeat what the session shows anyway. `startOf` finds the lines of the batch's text. */
export function mssqlMessage(notice: MssqlNotice, text: string, startOf: ReturnType<typeof lineFinder>): Message | undefined {
    const { number, message, procName, lineNumber } = notice;
    if (unasked.has(number)) {
        return undefined;
    }
    const common = {
        text: message,
        ...(number > 0 && { code: String(number) }),
    };
    if (!isFailure(notice)) {
        return { severity: /^warning\b/i.test(message) && number < firstOwnNumber ? "warning" : "info", ...common };
    }
    const error: Message = { severity: "error", ...common };
    if (procName && !defines(text, procName)) {
        return { ...error, detail: `In ${procName}, line ${lineNumber}` };
    }
    const place = placeIn(text, startOf, lineNumber, message);
    const detail = "Variables only last for one batch. Select their DECLARE as well, so that both run together.";
    return {
        ...error,
        ...(place && { place }),
        ...(procName === "" && undeclared.has(number) && { detail }),
    };
}
