import type { EngineId } from "../../language/engines.ts";
import type { ResultColumn } from "../sessions/engineSession.ts";
import { isSheetNumber } from "./numberDigits.ts";

/** The most that a cell can contain, in UTF-16 units. */
export const longestText = 32_767;

/** The numbers of the formats in `xlsxFile.ts`. */
export const styles = { date: 1, time: 2, moment: 3, exactMoment: 4, name: 5 } as const;

const escapes: Record<string, string> = { "&": "&amp;", "<": "&lt;", ">": "&gt;" };
/** Characters that XML doesn't allow, and underscores that would look like the beginning of an escape. */
const special = /[&<>\p{Cc}\p{Surrogate}\ufffe\uffff]|_(?=x[\da-f]{4}_)/giu;

/** Most texts contain none of these, and this check takes a tenth of the time. */
const maybeSpecial = /[^ -%'-;=?-^`-~\u00a0-\ud7ff\ue000-\ufffd]/;

export const escapeXml = (text: string): string =>
    maybeSpecial.test(text)
        ? text.replace(special, (found) =>
              found === "\t" || found === "\n"
                  ? found
                  : (escapes[found] ?? `_x${found.charCodeAt(0).toString(16).toUpperCase().padStart(4, "0")}_`),
          )
        : text;

const textCell = (text: string): string =>
    `t="inlineStr"><is><t xml:space="preserve">${escapeXml(text.length > longestText ? `${text.slice(0, longestText - 1).replace(/\p{Surrogate}$/u, "")}…` : text)}</t></is>`;

const msInDay = 86_400_000;
/** Spreadsheets count days from 1900 and include a February 29 that didn't exist. Earlier dates would be off by one day. */
const firstRightDay = 61;
const dayOf1970 = 25_569;

/** Not 23:59:59.9999: Excel rounds to milliseconds, and would show the next day. */
const moment = /^(\d{4}-\d\d-\d\d)(?: (\d\d:\d\d:\d\d)(\.(?!999[5-9])\d+)?)?$/;
const timeOfDay = /^([01]\d|2[0-3]):([0-5]\d):([0-5]\d)(?:\.0+)?$/;

/** Converts a date or time to a spreadsheet's number, if there is one. It has room for microseconds, but Excel only shows milliseconds. */
function timeCell(text: string): string | undefined {
    const clock = timeOfDay.exec(text);
    if (clock) {
        const [, hours, minutes, seconds] = clock.map(Number);
        return `s="${styles.time}"><v>${(hours! * 3600 + minutes! * 60 + seconds!) / 86_400}</v>`;
    }
    const [found, date, time, fraction] = moment.exec(text) ?? [];
    if (found === undefined) {
        return undefined;
    }
    const since1970 = Date.parse(`${date}T${time ?? "00:00:00"}Z`) + 1000 * Number(fraction ?? 0);
    if (Number.isNaN(since1970) || !new Date(since1970).toISOString().startsWith(date!)) {
        // Text columns can contain dates that don't exist, such as February 30.
        return undefined;
    }
    const day = since1970 / msInDay + dayOf1970;
    const style = time === undefined ? styles.date : fraction === undefined ? styles.moment : styles.exactMoment;
    return day >= firstRightDay ? `s="${style}"><v>${day}</v>` : undefined;
}

/** The part of a cell after its position. */
export function xlsxCell(engine: EngineId, column: ResultColumn, text: string): string {
    switch (column.kind) {
        case "integer":
        case "number":
            return isSheetNumber(engine, column, text) ? `><v>${text}</v>` : textCell(text);
        case "boolean":
            return /^(?:true|false|[01])$/.test(text) ? `t="b"><v>${text === "true" || text === "1" ? 1 : 0}</v>` : textCell(text);
        case "date":
        case "time":
        case "timestamp":
            return timeCell(text) ?? textCell(text);
        default:
            return textCell(text);
    }
}

export const xlsxName = (name: string): string => `s="${styles.name}" ${textCell(name)}`;
