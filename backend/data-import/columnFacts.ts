import { isIPv4 } from "node:net";
import type { CanonicalType } from "../cross-engine/canonicalType.ts";
import { written } from "./fileRow.ts";
import type { FileColumn } from "./importTypes.ts";
import { uuid } from "./valueReaders.ts";
import { readAmount, readNumber, withoutNoise } from "./writtenNumbers.ts";
import { beginWithYear, plainTime, readTime, shortDotted } from "./writtenTimes.ts";

/** One value in this many may have another type. Its row is then listed as one that doesn't fit. */
const valuesForMisfit = 1000;
/**
 * Once a column has this many texts, and they are more than a tenth of its values, it is a text column. Its other values aren't examined.
 */
const surelyText = 1000;

/** Words that programs write for NULL. The first two mean NULL even in a text column. */
export const nullWords = new Set(
    "\\N NULL null (null) N/A n/a #N/A NA None nil - -- 0000-00-00 0/0/00 #DIV/0! #VALUE! #REF! #NAME? #NUM! #NULL!".split(" "),
).add("0000-00-00 00:00:00");
const alwaysNull = new Set(["\\N", "NULL"]);
const longestNullWord = 19;

const totalLabel = /^\s*(?:(?:grand|sub)[ -]?)?(?:totals?|totale|totaal|sum|summe|gesamt|somme|suma)\b/i;

/** Without quotes, such a text would be several values, or lose its blanks. */
const needsQuotes = /[,;|\t\r\n]|^\s|\s$/;

/** Enough values to tell versions from numbers. */
const versionsKept = 1000;

const most64 = "9223372036854775807";
/** Columns for money and measurements get room for a few more digits than the file needs. Prices such as 12.5 have two decimal places. */
const usualPrecision = 10;
const leastScale = 2;
const leastWhole = 5;
/** Most engines store no more decimal places of a second unless they are asked to. */
const usualFraction = 6;

/** The digits that a numeric column needs, for one of the two decimal separators. */
class SignFacts {
    /** Numbers that are only valid with this separator. */
    own = 0;
    whole = 0;
    fraction = 0;

    add(whole: number, fraction: number): void {
        this.whole = Math.max(this.whole, whole);
        this.fraction = Math.max(this.fraction, fraction);
    }
}

/** What the values of a file's column have in common. */
export class ColumnFacts {
    readonly point = new SignFacts();
    readonly comma = new SignFacts();
    /** The first number such as "1.234", which is more than a thousand if the separator isn't the decimal one. */
    openNumber: string | undefined;
    /** Whether a value is in quotes although it would mean the same without them. */
    hasNeedlessQuotes = false;

    private readonly quotesMeanText: boolean;
    private readonly groups = new Set<string>();
    /** The first numbers with a fraction, as they are written. */
    private readonly versions = new Set<string>();
    /** Whether there are numbers such as "1234.5". */
    private hasLong = false;
    /** Values that aren't empty. */
    private values = 0;
    private quoted = 0;
    private nothing = 0;
    private emptyTexts = 0;
    /** Values that have only blanks. */
    private blanks = 0;
    private longest = 0;

    private isSurelyText = false;
    private texts = 0;
    /** The number of the row with the latest text, and with the latest empty value, from 1. */
    private textAt = 0;
    private emptyAt = 0;
    /** Whether the latest text is a word such as "Total". */
    private isLabel = false;
    /** The currencies of its amounts, such as "€". */
    private readonly currencies = new Set<string>();
    private integers = 0;
    private integerDigits = 0;
    private least = 0;
    private most = 0;
    /** Numbers such as "1.234" and "1,234", which are valid with either separator but have two different values. */
    private eitherSign = 0;
    private exponents = 0;
    private isBeyond64 = false;
    /** Whether there are numbers with leading zeros. They are codes, whatever the other values look like. */
    private hasCodes = false;
    /** Numbers such as "601 234 567". If there is nothing else, they are telephone numbers or those of companies. */
    private phones = 0;
    private booleans = 0;
    private uuids = 0;
    private nested = 0;

    private days = 0;
    private moments = 0;
    private zonedMoments = 0;
    /** Times in a zone other than UTC. */
    private farMoments = 0;
    private clocks = 0;
    private fraction = 0;
    private dayFirst = 0;
    /** Dates such as "25/12/26", which may begin with the day or with the year. */
    private unsureDays = 0;
    private monthFirst = 0;
    /** A date that could be read either way, such as "03/04/2026". */
    private openDate: string | undefined;
    /** Such a date with dots. No country writes the month first with dots, but others in the column may have their own order. */
    private openDotted: string | undefined;
    private hasSlashes = false;
    /** The first and the last numbers of dates such as "25.12.26". */
    private readonly firstNumbers = new Set<number>();
    private readonly lastNumbers = new Set<number>();
    private readonly words = new Map<string, number>();

    /** With `quotesMeanText`, "12" in quotes isn't a number, as in JSON. */
    constructor(quotesMeanText: boolean) {
        this.quotesMeanText = quotesMeanText;
    }

    /** Adds the value between `start` and `end` (exclusive) in a text. */
    add(text: string, start: number, end: number, how: number): void {
        if (start === end) {
            if (how === written.nothing) {
                this.nothing++;
            } else {
                this.emptyTexts++;
            }
            this.emptyAt = this.rows;
            return;
        }
        this.values++;
        if (how !== written.plain) {
            this.quoted++;
            this.hasNeedlessQuotes ||= how === written.quoted && !needsQuotes.test(text.slice(start, end));
        }
        if (end - start > this.longest) {
            this.longest = end - start;
        }
        if (!this.isSurelyText && !this.addTyped(text, start, end, how)) {
            this.texts++;
            this.textAt = this.rows;
            this.isLabel = totalLabel.test(text.slice(start, end));
            this.isSurelyText = this.texts > surelyText && this.texts * 10 > this.values;
        }
    }

    private get rows(): number {
        return this.values + this.nothing + this.emptyTexts;
    }

    /** Whether the last row has no value, and whether all others have one. */
    get isEmptyAtEnd(): boolean {
        return this.emptyAt === this.rows;
    }
    get isOnlyEmptyAtEnd(): boolean {
        return this.isEmptyAtEnd && this.nothing + this.emptyTexts === 1;
    }

    private get isTextAtEnd(): boolean {
        return this.texts === 1 && this.textAt === this.rows && this.values > 1;
    }

    /** Whether only the last row has a text, such as "Total". */
    get isLabelAtEnd(): boolean {
        return this.isTextAtEnd && this.isLabel;
    }

    /** The decimal sign, if enough of its numbers show it. One in a thousand may be a mistake. */
    get decimalSign(): "," | "." | undefined {
        const more = this.comma.own - this.point.own;
        return Math.abs(more) * valuesForMisfit <= this.eitherSign ? undefined : more > 0 ? "," : ".";
    }

    /** The signs between groups of three digits, and "" if it has longer numbers without groups. Numbers without any sign are often codes. */
    get groupings(): string[] {
        const isLong = this.hasLong || (this.integerDigits > 3 && this.point.own + this.comma.own + this.eitherSign > 0);
        return isLong ? ["", ...this.groups] : [...this.groups];
    }

    get hasDates(): boolean {
        return this.days + this.moments + this.zonedMoments > 0;
    }

    /** Whether the integers could be years. */
    get hasYears(): boolean {
        return this.integers === this.values && this.least >= 0 && this.most >= 1900 && this.most < 2100;
    }

    ignoreTextAtEnd(): void {
        if (this.isTextAtEnd) {
            this.texts--;
            this.values--;
        }
    }

    /** Returns false if the value can only be a text. */
    private addTyped(text: string, start: number, end: number, how: number): boolean {
        if (how === written.nested) {
            this.nested++;
            return true;
        }
        let from = start;
        let to = end;
        while (from < to && text.charCodeAt(from) <= 32) {
            from++;
        }
        while (to > from && text.charCodeAt(to - 1) <= 32) {
            to--;
        }
        if (from === to) {
            this.blanks++;
            return true;
        }
        const mayBeNumber = how === written.plain || !this.quotesMeanText;
        if (mayBeNumber && this.addPlainNumber(text, from, to)) {
            return true;
        }
        const plain = plainTime(text, from, to);
        if (plain > 0) {
            if (plain === 10) {
                this.days++;
            } else {
                this.moments++;
            }
            return true;
        }
        const value = text.slice(from, to);
        if (value.length <= longestNullWord && nullWords.has(value)) {
            this.words.set(value, (this.words.get(value) ?? 0) + 1);
            return true;
        }
        if (value.length >= 32 && uuid.test(value)) {
            this.uuids++;
            return true;
        }
        if (mayBeNumber && /^(?:true|false)$/i.test(value)) {
            this.booleans++;
            return true;
        }
        return this.addTime(value) || (mayBeNumber && this.addNumber(value)) || this.addAmount(value, mayBeNumber);
    }

    /** Accepts "12,50 €" and "12.50-". Texts in JSON aren't numbers, but may go into a column for numbers. */
    private addAmount(value: string, mayBeNumber: boolean): boolean {
        const amount = readAmount(value);
        // "+49" may begin a telephone number, and "(030)" may be a part of one. "+49,00" and "(12.50)" are amounts.
        if (!amount || (amount.currency === "" && /^[+(]/.test(value) && !/[.,]\d\d\)?$/.test(value))) {
            return false;
        }
        const { number, currency } = amount;
        if (currency !== "") {
            this.currencies.add(currency);
        }
        return mayBeNumber && (this.addPlainNumber(number, 0, number.length) || this.addNumber(number));
    }

    /** Accepts digits with at most one separator. Numbers with leading zeros are codes. */
    private addPlainNumber(text: string, from: number, to: number): boolean {
        const isNegative = text.charCodeAt(from) === 45;
        const start = isNegative ? from + 1 : from;
        let sign = -1;
        let value = 0;
        for (let at = start; at < to; at++) {
            const code = text.charCodeAt(at);
            if (code >= 48 && code <= 57) {
                value = value * 10 + code - 48;
            } else if ((code === 46 || code === 44) && sign < 0) {
                sign = at;
            } else {
                return false;
            }
        }
        const whole = (sign < 0 ? to : sign) - start;
        if (whole === 0 || sign === to - 1 || (whole > 1 && text.charCodeAt(start) === 48)) {
            return false;
        }
        if (sign < 0) {
            this.integers++;
            this.integerDigits = Math.max(this.integerDigits, whole);
            this.isBeyond64 ||= whole > most64.length || (whole === most64.length && text.slice(start, to) > most64);
            if (isNegative) {
                this.least = Math.min(this.least, -value);
            } else {
                this.most = Math.max(this.most, value);
            }
            return true;
        }
        const fraction = to - sign - 1;
        const isPoint = text.charCodeAt(sign) === 46;
        const [own, other] = isPoint ? [this.point, this.comma] : [this.comma, this.point];
        // The total 59.970000000000006 needs two decimal places, unless other numbers need more.
        const isLonger = fraction > own.fraction;
        own.add(whole, isLonger ? (withoutNoise(text.slice(from, to).replace(",", ".")).split(".")[1] ?? "0").length : fraction);
        if (fraction === 3 && whole <= 3 && text.charCodeAt(start) !== 48) {
            this.eitherSign++;
            this.openNumber ??= text.slice(from, to);
            other.add(whole + 3, 0);
        } else {
            own.own++;
            this.hasLong ||= whole > 3;
            if (this.values <= versionsKept) {
                this.versions.add(text.slice(start, to));
            }
        }
        return true;
    }

    /**
     * Accepts numbers with groups of three digits or with an exponent. "1E5" may just as well be a code, "+49" may begin a telephone number,
     * and 192.168.178.101 is an address.
     */
    private addNumber(value: string): boolean {
        this.hasCodes ||= /^0\d[\d.,]*$/.test(value);
        if (/^\+|^-?0\d|e\d/i.test(value) || isIPv4(value)) {
            return false;
        }
        const [point, comma] = [readNumber(value, false), readNumber(value, true)];
        for (const [number, facts] of [
            [point, this.point],
            [comma, this.comma],
        ] as const) {
            if (number) {
                facts.add(number.whole.length, number.fraction.length);
            }
        }
        const group = /\d(\D)\d{3}(?!\d)/.exec(value)?.[1];
        if ((point ?? comma)?.exponent !== undefined) {
            this.exponents++;
        } else if (group !== undefined) {
            this.groups.add(group);
        }
        this.phones += /^\d{3}(\s)\d{3}\1\d{3}$/.test(value) ? 1 : 0;
        if (point && comma) {
            this.eitherSign++;
        } else if (point) {
            this.point.own++;
        } else if (comma) {
            this.comma.own++;
        }
        return (point ?? comma) !== undefined;
    }

    private addTime(value: string): boolean {
        const [, first, last] = shortDotted.exec(value) ?? [];
        if (first !== undefined) {
            this.firstNumbers.add(Number(first));
            this.lastNumbers.add(Number(last));
        }
        const sure = readTime(value);
        const time = sure ?? readTime(value, true);
        // Only a few servers have a type for a time of day with its zone.
        if (!time || (time.date === undefined && time.zone !== undefined)) {
            return false;
        }
        this.unsureDays += sure ? 0 : 1;
        const { date, clock, zone, order } = time;
        if (date === undefined) {
            this.clocks++;
        } else if (clock === undefined) {
            this.days++;
        } else if (zone === undefined) {
            this.moments++;
        } else {
            this.zonedMoments++;
            this.farMoments += zone === "+00:00" ? 0 : 1;
        }
        this.fraction = Math.max(this.fraction, clock?.split(".")[1]?.length ?? 0);
        if (order === "day first") {
            this.dayFirst += sure ? 1 : 0;
        } else if (order === "month first") {
            this.monthFirst++;
        } else if (order === "either") {
            if (/^\d+\./.test(value)) {
                this.openDotted ??= value;
            } else {
                this.openDate ??= value;
            }
        }
        this.hasSlashes ||= value.includes("/");
        return true;
    }

    private get numbers(): number {
        return this.integers + this.eitherSign + this.point.own + this.comma.own;
    }

    private get areCodes(): boolean {
        return this.hasCodes || (this.phones > 0 && this.phones === this.numbers) || this.hasVersions;
    }

    /** Whether most of its values are numbers, even if one of them is so odd that the column must be a text. */
    get hasNumbers(): boolean {
        return this.numbers * 2 > this.values && !this.areCodes;
    }

    /**
     * Whether there are numbers such as 1.9 and 1.10. These are versions or chapters, unless there is also one such as 1.05. People write
     * prices as 4.5 and 3.50, but seldom 3.10.
     */
    private get hasVersions(): boolean {
        const fractions = [...this.versions].map((version) => version.split(/\D/)[1]!);
        return fractions.includes("10") && fractions.some(({ length }) => length === 1) && !fractions.some((last) => /^0\d/.test(last));
    }

    /** Whether its numbers could also be versions such as 2.1 and 2.12, lists such as 1,2 or coordinates such as 52.520008. */
    get mayBeNoNumbers(): boolean {
        const all = [...this.versions];
        const areShort = all.some((text) => /\D\d$/.test(text)) && all.every((text) => /^[1-9]\d?\D\d\d?$/.test(text));
        return areShort || (all.length > 0 && all.every((text) => /\D\d{5,}$/.test(text)));
    }

    /** The most frequent word for NULL. */
    private get nullWord(): string | undefined {
        return [...this.words].toSorted(([, one], [, other]) => other - one)[0]?.[0];
    }

    /** The narrowest type that fits all values, except one in a thousand. */
    type(decimalComma: boolean): CanonicalType {
        const text: CanonicalType = { kind: "text", length: this.longest, unit: "utf16" };
        const values = this.values - this.blanks - (this.words.get(this.nullWord ?? "") ?? 0);
        // Without its currency, an amount would mean something else if there are several.
        if (this.isSurelyText || values === 0 || this.currencies.size > 1) {
            return text;
        }
        const isAll = (count: number): boolean => (values - count) * valuesForMisfit <= values;
        const sign = decimalComma ? this.comma : this.point;
        // A single price with a fraction makes all of them decimal, just as one time of day makes all dates timestamps. An exponent is more
        // often a damaged number.
        const hasFraction = this.eitherSign + sign.own > 0 && this.exponents === 0;
        const { areCodes } = this;
        if (isAll(this.integers) && !hasFraction && !areCodes) {
            return this.integerType(this.integerDigits);
        }
        if (isAll(this.integers + this.eitherSign + sign.own) && !areCodes) {
            const whole = Math.max(this.integerDigits, sign.whole);
            return this.exponents > 0
                ? { kind: "float", bits: 64 }
                : sign.fraction === 0
                  ? this.integerType(whole)
                  : this.decimalType(whole, sign.fraction);
        }
        if (this.unsureDays > 0 && this.dayFirst === 0) {
            return text;
        }
        // Dates come in two orders. Those in the rarer order aren't valid dates in the other one.
        const wrongOrder = Math.min(this.dayFirst, this.monthFirst);
        const digits = this.fraction > usualFraction ? { digits: this.fraction } : {};
        const others: [count: number, type: CanonicalType][] = [
            [this.moments === 0 ? this.days - wrongOrder : 0, { kind: "date" }],
            [this.days + this.moments - wrongOrder, { kind: "timestamp", ...digits }],
            [this.zonedMoments - wrongOrder, { kind: "timestamp", hasZone: true, ...digits }],
            [this.clocks, { kind: "time", ...digits }],
            [this.booleans, { kind: "boolean" }],
            [this.uuids, { kind: "uuid" }],
            [this.nested, { kind: "json", isVerbatim: true }],
        ];
        return others.find(([count]) => isAll(count))?.[1] ?? text;
    }

    private decimalType(whole: number, fraction: number): CanonicalType {
        const scale = Math.max(leastScale, fraction);
        return { kind: "decimal", precision: Math.max(usualPrecision, Math.max(leastWhole, whole) + scale), scale };
    }

    private integerType(digits: number): CanonicalType {
        if (digits > most64.length || this.isBeyond64) {
            return { kind: "decimal", precision: digits, scale: 0 };
        }
        const isIn32 = digits === this.integerDigits && this.most < 2 ** 31 && this.least >= -(2 ** 31);
        return { kind: "integer", bits: digits < 10 || (digits === 10 && isIn32) ? 32 : 64 };
    }

    /** What the column's empty values mean, and its word for NULL. `areQuotesNeeded` is false if the file has quotes that aren't needed. */
    empties(type: CanonicalType, areQuotesNeeded: boolean): Pick<FileColumn, "empty" | "nullWord"> {
        const { nullWord } = this;
        const isOnPurpose = this.quotesMeanText || this.quoted < this.values || areQuotesNeeded;
        const empty =
            this.emptyTexts === 0 ? "null" : this.nothing > 0 || this.quotesMeanText ? "as written" : isOnPurpose ? "text" : "null";
        return { empty, ...(nullWord !== undefined && (type.kind !== "text" || alwaysNull.has(nullWord)) && { nullWord }) };
    }

    /** The currency of the column's amounts, unless there are several. */
    get currency(): string | undefined {
        return this.currencies.size === 1 ? [...this.currencies][0] : undefined;
    }

    /** Whether the column is a text column with either decimal separator. */
    get isText(): boolean {
        return this.type(false).kind === "text" && this.type(true).kind === "text";
    }

    /** Whether all times are in UTC, so that their zone can be left out. */
    get isUtc(): boolean {
        return this.zonedMoments > 0 && this.farMoments === 0;
    }

    get hasTexts(): boolean {
        return this.texts > 0;
    }

    get hasEmpty(): boolean {
        return this.nothing + this.emptyTexts > 0;
    }

    /** Whether dates such as "25.12.26" seem to begin with the year. */
    get isYearFirst(): boolean {
        return beginWithYear(this.firstNumbers, this.lastNumbers);
    }

    /** The order of day and month in dates such as "03/04/2026", or one such date if no value settles it. */
    get dateOrder(): { dayFirst?: boolean; openDate?: string } {
        return this.monthFirst > this.dayFirst && this.hasSlashes && this.openDotted !== undefined
            ? { openDate: this.openDotted }
            : this.dayFirst + this.monthFirst > 0
              ? { dayFirst: this.dayFirst >= this.monthFirst }
              : this.openDate !== undefined
                ? { openDate: this.openDate }
                : this.openDotted !== undefined
                  ? { dayFirst: true }
                  : {};
    }
}
