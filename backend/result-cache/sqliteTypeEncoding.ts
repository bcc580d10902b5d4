// How a result's values are stored in its file: as the server wrote them, in columns without a type, since a type would round large
// numbers.
import type { DatabaseSyncInstance } from "@photostructure/sqlite";
import type { Cell, ResultColumn, ValueKind } from "../sessions/engineSession.ts";

/** How much of a long value is stored in its row, in UTF-16 units or hexadecimal digits. The complete value is stored separately. */
const shownLength = 500;

/** The driver cuts a text at a zero character and can't store half of a surrogate pair, so such texts are stored as UTF-16 bytes. */
const oddText = /[\0\p{Surrogate}]/u;

export interface WholeValue {
    /** In UTF-16 units or bytes. */
    length: number;
    isText: boolean;
    stored: string | Uint8Array;
}

/** Whether the value has to be stored outside its row. */
export const liesApart = (value: string | Uint8Array): boolean =>
    typeof value === "string" ? value.length > shownLength || oddText.test(value) : value.length * 2 > shownLength;

export function encodeApart(value: string | Uint8Array): { shown: string | Uint8Array; whole: WholeValue } {
    const { length } = value;
    if (typeof value !== "string") {
        return { shown: value.subarray(0, shownLength / 2), whole: { length, isText: false, stored: value } };
    }
    // Doesn't split a surrogate pair.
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

/** Formats bytes as hexadecimal digits. */
export const shownText = (value: Cell): string | null => (value instanceof Uint8Array ? Buffer.from(value).toString("hex") : value);

const turned = (digits: string): string => digits.replaceAll(/\d/g, (digit) => String(9 - Number(digit)));

/** Returns a text that sorts like the number, with all its digits. Infinities are at both ends, followed by texts that aren't numbers. */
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
    // For negative numbers the order is reversed, so longer digits sort first.
    return sign === "-" ? `3${turned(key)}~` : `5${key}`;
}

/** Returns a text that sorts like an amount of money in any locale, such as "$1,234.50" or "-1.234,50 €". */
export function moneyKey(text: string): string {
    const [, whole = "", part = ""] = /^(.*?)(?:[.,](\d\d?))?\D*$/s.exec(text)!;
    return numberKey(`${/[-(]/.test(text) ? "-" : ""}0${whole.replaceAll(/\D/g, "")}.${part}`);
}

/** Returns a text that sorts network addresses by their numbers: 10.0.0.9 comes before 10.0.0.10. */
export const addressKey = (text: string): string => text.replaceAll(/\d+/g, (digits) => digits.padStart(4, "0"));

/** Returns a text that sorts PostgreSQL's arrays and ranges of numbers, such as "{9,NULL}", "[0:1]={1,2}", "[1,10)" or "(,5]". */
export function numbersKey(text: string): string {
    const [range, first, from = "", to = "", last] = /^\s*([[(])([^,:]*),([^,]*)([\])])\s*$/.exec(text) ?? [];
    if (range !== undefined) {
        // A missing bound is infinite. The hyphen sorts behind the comma, but before all digits.
        return `${from.trim() && numberKey(from)}${first === "(" && from ? "-" : ""},${to.trim() ? numberKey(to) : "9"}${last === "]" ? "-" : ""}`;
    }
    const numbers = text.replace(/^.*=|^\s*empty\s*$/is, "").replaceAll(/[{}\s]/g, "");
    return numbers && numbers.split(",").map(numberKey).join();
}

const moment =
    /^\s*(\d{4,})-(\d\d)-(\d\d)(?:[ T](\d\d):(\d\d)(?::(\d\d)(?:\.(\d+))?)?)?\s*(?:Z|([-+])(\d\d):?(\d\d)?:?(\d\d)?)?\s*(BC)?\s*$/i;
const clock = /^\s*([-+]?)(\d+):(\d\d)(?::(\d\d)(?:\.(\d+))?)?\s*(?:([-+])(\d\d):?(\d\d)?)?\s*$/;

/** PostgreSQL's intervals, such as "1 year -2 mons +3 days 04:05:06.7". */
const interval =
    /^(?=[-+]?\d)(?:([-+]?\d+) years? ?)?(?:([-+]?\d+) mons? ?)?(?:([-+]?\d+) days? ?)?(?:([-+]?)(\d+):(\d\d):(\d\d(?:\.\d+)?))?$/;
/** Oracle's intervals, such as "-01 02:03:04.5" or "+01-06". The sign applies to all parts. */
const oracleInterval = /^([-+]?)(?:(?<=[-+])(\d+)-(\d\d)|(\d+) (\d+):(\d\d):(\d\d(?:\.\d+)?))$/;

const secondsOf = (hours = "0", minutes = "0", seconds = "0"): number => Number(hours) * 3600 + Number(minutes) * 60 + Number(seconds);

/** In seconds. PostgreSQL also compares months as 30 days. */
const lengthOfSpan = (years = "0", months = "0", days = "0"): number =>
    ((Number(years) * 12 + Number(months)) * 30 + Number(days)) * 86_400;

/** Formats whole seconds and a fraction as a number. The fraction is always added, also to times before 1970. */
const secondsText = (whole: number, fraction = ""): string =>
    whole >= 0 || /^0*$/.test(fraction)
        ? `${whole}.${fraction}`
        : // For example, -3 plus 0.25 is -2.75.
          `-${-whole - 1}.${turned(fraction.slice(0, -1))}${10 - Number(fraction.at(-1))}`;

/** Returns a text that sorts like the moment, with any offset, era and fraction. */
export function timeKey(text: string): string {
    const found = moment.exec(text);
    if (found) {
        const [, year, month, day, hour, minute, second, fraction, sign, hours, minutes, seconds, era] = found;
        // `Date.UTC` would treat years below 100 as years of the 20th century.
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
    const span = interval.exec(text);
    if (span) {
        const [, years, months, days, sign, ...time] = span;
        return numberKey(String(lengthOfSpan(years, months, days) + secondsOf(...time) * (sign === "-" ? -1 : 1)));
    }
    const signed = oracleInterval.exec(text);
    if (signed) {
        const [, sign, years, months, days, ...time] = signed;
        return numberKey(String((lengthOfSpan(years, months, days) + secondsOf(...time)) * (sign === "-" ? -1 : 1)));
    }
    return numberKey(text);
}

/** The offset after a time of day. Oracle may write a region instead: "Europe/Berlin". */
const offset = /(?<=:\d\d(?:\.\d+)?) ?(?:Z|[-+]\d\d(?::?\d\d)*|[A-Z]\w+\/\S+)/;
export const hasOffset = (text: string): boolean => offset.test(text);

/** Sorts times as they are shown, without their offset. */
const shownTimeKey = (text: string): string => timeKey(text.replace(offset, ""));

export const isNumber = (text: string): boolean => !numberKey(text).startsWith("8") || /^\s*nan\s*$/i.test(text);
/** "20240301" isn't a time here, although some servers accept it: it would be compared as a number. */
export const isTime = (text: string): boolean => !shownTimeKey(text).startsWith("8") && !/^\s*[-+]?[\d.]+\s*$/.test(text);

/** Removes accents and converts to lower case. */
export const textFold = (text: string): string => text.normalize("NFD").replaceAll(/\p{M}/gu, "").toLowerCase();

/** Returns a text that sorts as in a dictionary. */
const textKey = (text: string): string => `${textFold(text)}\0${text}`;

const keys = {
    number_key: numberKey,
    money_key: moneyKey,
    address_key: addressKey,
    numbers_key: numbersKey,
    time_key: timeKey,
    shown_time_key: shownTimeKey,
    text_key: textKey,
    text_fold: textFold,
};

/** Adds the functions for sort keys to a database. Bytes stay unchanged. */
export function addSortKeys(database: DatabaseSyncInstance): void {
    for (const [name, key] of Object.entries(keys)) {
        database.function(name, { deterministic: true }, (value: unknown) => (typeof value === "string" ? key(value) : value));
    }
}

interface SortKey {
    exact: keyof typeof keys | "";
    /** A faster expression, and a condition for the values that it sorts in the same way. */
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
    // A double has 15 exact digits.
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
const rareOrder = (exact: SortKey["exact"]): SortKey => ({ exact, quick: (value) => value, suits: () => "false" });
const byteOrder: SortKey = { exact: "", quick: (value) => value, suits: () => "true" };

export const sortKeys = {
    text: textOrder,
    // The server sorts numbers in JSON by their value, too.
    json: numberOrder,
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
    money: rareOrder("money_key"),
    address: rareOrder("address_key"),
    numbers: rareOrder("numbers_key"),
} as const satisfies Record<ValueKind | "money" | "address" | "numbers", SortKey>;

export type SortKind = keyof typeof sortKeys;

/** Types that are texts to the grid, but aren't sorted as texts. */
const ownOrders: Partial<Record<string, SortKind>> = {
    interval: "time",
    money: "money",
    inet: "address",
    inet4: "address",
    cidr: "address",
    xid: "number",
    xid8: "number",
    "smallint[]": "numbers",
    "integer[]": "numbers",
    "bigint[]": "numbers",
    "numeric[]": "numbers",
    "real[]": "numbers",
    "double precision[]": "numbers",
    int4range: "numbers",
    int8range: "numbers",
    numrange: "numbers",
};

export const sortKindOf = ({ type, kind }: ResultColumn): SortKind =>
    (kind === "text" ? ownOrders[/^(?:double precision\[\]|[^ ]*)/.exec(type.toLowerCase())![0]] : undefined) ?? kind;
