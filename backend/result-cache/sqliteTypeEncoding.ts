// How a result's values lie in its file: as the server wrote them, in columns without a type, since one with a type rounds
// large numbers.
import type { DatabaseSyncInstance } from "@photostructure/sqlite";
import type { Cell, ValueKind } from "../sessions/engineSession.ts";

/** How much of a long value stands in its row, in UTF-16 units or in hexadecimal digits; the whole one lies apart. */
const shownLength = 500;

/** The driver ends a text at a zero and has no place for half a character, so such texts are kept as UTF-16. */
const oddText = /[\0\p{Surrogate}]/u;

export interface WholeValue {
    /** In UTF-16 units or in bytes. */
    length: number;
    isText: boolean;
    stored: string | Uint8Array;
}

/** Whether the value has to lie apart from its row. */
export const liesApart = (value: string | Uint8Array): boolean =>
    typeof value === "string" ? value.length > shownLength || oddText.test(value) : value.length * 2 > shownLength;

export function encodeApart(value: string | Uint8Array): { shown: string | Uint8Array; whole: WholeValue } {
    const { length } = value;
    if (typeof value !== "string") {
        return { shown: value.subarray(0, shownLength / 2), whole: { length, isText: false, stored: value } };
    }
    // A character of two units isn't cut in the middle.
    const end = /[\ud800-\udbff]/.test(value[shownLength - 1] ?? "") ? shownLength - 1 : shownLength;
    return {
        shown: value
            .slice(0, end)
            .replaceAll("\0", "\u2400")
            .replaceAll(/\p{Surrogate}/gu, "\ufffd"),
        whole: { length, isText: true, stored: oddText.test(value) ? Buffer.from(value, "utf16le") : value },
    };
}

export const decodeWhole = ({ isText, stored }: Pick<WholeValue, "isText" | "stored">): string | Uint8Array =>
    isText && typeof stored !== "string" ? Buffer.from(stored).toString("utf16le") : stored;

/** Bytes are shown as digits. */
export const shownText = (value: Cell): string | null => (value instanceof Uint8Array ? Buffer.from(value).toString("hex") : value);

const turned = (digits: string): string => digits.replaceAll(/\d/g, (digit) => String(9 - Number(digit)));

/** A text whose order is that of the numbers, with all their digits. Infinities stand at the ends, what is no number behind them. */
export function numberKey(text: string): string {
    const [found, sign, whole = "", part = "", exponent = "0"] =
        /^\s*([-+]?)(?=\.?\d)0*(\d*)(?:\.(\d*))?(?:e([-+]?\d{1,5}))?\s*$/i.exec(text) ?? [];
    if (found === undefined) {
        return /^\s*-inf/i.test(text) ? "0" : /^\s*\+?inf/i.test(text) ? "7" : `8${text}`;
    }
    const digits = (whole + part).replace(/0+$/, "");
    if (digits === "") {
        return "4";
    }
    const zeros = /^0*/.exec(digits)![0].length;
    const size = whole.length - zeros + Number(exponent);
    const key = String(size + 500_000).padStart(6, "0") + digits.slice(zeros);
    // Below zero the larger number is the smaller, and more digits make it smaller still.
    return sign === "-" ? `3${turned(key)}~` : `5${key}`;
}

const moment =
    /^\s*(\d{4,})-(\d\d)-(\d\d)(?:[ T](\d\d):(\d\d)(?::(\d\d)(?:\.(\d+))?)?)?\s*(?:Z|([-+])(\d\d):?(\d\d)?:?(\d\d)?)?\s*(BC)?\s*$/i;
const clock = /^\s*([-+]?)(\d+):(\d\d)(?::(\d\d)(?:\.(\d+))?)?\s*(?:([-+])(\d\d):?(\d\d)?)?\s*$/;

const secondsOf = (hours = "0", minutes = "0", seconds = "0"): number => Number(hours) * 3600 + Number(minutes) * 60 + Number(seconds);

/** Whole seconds and their fraction as a number's text; a fraction always adds, also to what lies before 1970. */
const secondsText = (whole: number, fraction = ""): string =>
    whole >= 0 || /^0*$/.test(fraction)
        ? `${whole}.${fraction}`
        : // -3 and 0.25 are -2.75.
          `-${-whole - 1}.${turned(fraction.slice(0, -1))}${10 - Number(fraction.at(-1))}`;

/** A text whose order is that of the moments, whatever their offsets, eras and fractions. */
export function timeKey(text: string): string {
    const found = moment.exec(text);
    if (found) {
        const [, year, month, day, hour, minute, second, fraction, sign, hours, minutes, seconds, era] = found;
        // `Date.UTC` takes years below 100 for those of the last century.
        const date = new Date(0).setUTCFullYear(era ? 1 - Number(year) : Number(year), Number(month) - 1, Number(day));
        const offset = secondsOf(hours, minutes, seconds) * (sign === "-" ? -1 : 1);
        return numberKey(secondsText(date / 1000 + secondsOf(hour, minute, second) - offset, fraction?.replace(/0+$/, "")));
    }
    const time = clock.exec(text);
    if (time) {
        const [, sign, hour, minute, second, fraction = "", ahead, hours, minutes] = time;
        const offset = secondsOf(hours, minutes) * (ahead === "-" ? -1 : 1);
        return numberKey(
            sign === "-"
                ? `-${secondsOf(hour, minute, second)}.${fraction}`
                : secondsText(secondsOf(hour, minute, second) - offset, fraction),
        );
    }
    return numberKey(text);
}

/** The letters alone: without accents and in lower case. */
export const textFold = (text: string): string => text.normalize("NFD").replaceAll(/\p{M}/gu, "").toLowerCase();

/** A text whose order is that of a dictionary. */
const textKey = (text: string): string => `${textFold(text)}\0${text}`;

const keys = { number_key: numberKey, time_key: timeKey, text_key: textKey, text_fold: textFold };

/** Gives a database the functions of the sort keys. Bytes among other values stay what they are. */
export function addSortKeys(database: DatabaseSyncInstance): void {
    for (const [name, key] of Object.entries(keys)) {
        database.function(name, { deterministic: true }, (value: unknown) => (typeof value === "string" ? key(value) : value));
    }
}

interface SortKey {
    exact: keyof typeof keys | "";
    /** A quicker expression, and the values among which it gives the same order. */
    quick: (value: string) => string;
    suits: (value: string) => string;
}

const textOrder: SortKey = {
    exact: "text_key",
    quick: (value) => `${value} collate nocase`,
    suits: (value) => `${value} not glob '*[^ -~]*'`,
};
const numberOrder: SortKey = {
    exact: "number_key",
    quick: (value) => `cast(${value} as real)`,
    // A double keeps 15 digits.
    suits: (value) => `length(${value}) <= 15 and ${value} not glob '*[^-.0-9]*'`,
};
const momentOrder: SortKey = {
    exact: "time_key",
    quick: (value) => value,
    suits: (value) =>
        // Texts with a "T" between date and time would sort after those with a space.
        `${value} glob '[0-9][0-9][0-9][0-9]-*' and (length(${value}) <= 10 or substr(${value}, 11) not glob '*[^ :.0-9]*' or ${value} glob '* *[0-9]+00')`,
};
const clockOrder: SortKey = { ...momentOrder, suits: (value) => `${value} glob '[0-9][0-9]:*' and ${value} not glob '*[^:.0-9]*'` };
const byteOrder: SortKey = { exact: "", quick: (value) => value, suits: () => "true" };

export const sortKeys = {
    text: textOrder,
    json: textOrder,
    xml: textOrder,
    boolean: textOrder,
    integer: numberOrder,
    number: numberOrder,
    date: momentOrder,
    timestamp: momentOrder,
    instant: momentOrder,
    time: clockOrder,
    binary: byteOrder,
    spatial: byteOrder,
} as const satisfies Record<ValueKind, SortKey>;
