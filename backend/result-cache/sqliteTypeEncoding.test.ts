/*
 * Checks that sort keys, compared as plain strings, give the order of the values, and that values
 * unfit for a row survive being stored outside it. The first test reverses each ascending list of
 * `inOrder`, sorts it with `sortedBy` and expects the list back. The second sends values through
 * `liesApart`, `encodeApart` and `decodeWhole`.
 */
import { expect, test } from "vitest";
import {
    addressKey,
    decodeWhole,
    encodeApart,
    liesApart,
    moneyKey,
    numberKey,
    numbersKey,
    sortKindOf,
    timeKey,
} from "./sqliteTypeEncoding.ts";

/**
 * The sort is stable, so neighbours with equal keys would stay reversed and fail the test. The
 * lists therefore need strictly ascending keys.
 */
const sortedBy = (key: (text: string) => string, texts: string[]): string[] =>
    texts.toSorted((one, other) => (key(one) < key(other) ? -1 : key(one) > key(other) ? 1 : 0));

/** In ascending order. */
const inOrder = {
    numbers: [
        "-Infinity",
        "-1e300",
        "-9223372036854775808",
        "-9223372036854775807",
        "-10",
        "-9.99",
        "-9.9",
        "-0.10000001",
        "-0.1",
        "-1.5e-7",
        "0.00",
        "1.5E-7",
        ".05",
        "0.5",
        "007",
        "9",
        "9.000000000000000000000000001",
        "10",
        "18446744073709551614",
        "18446744073709551615",
        "1234567890123456789012345678.0123456788",
        "1234567890123456789012345678.0123456789",
        "1e300",
        "Infinity",
        "NaN",
    ],
    times: [
        "-infinity",
        "4713-01-01 BC",
        "0044-03-15 BC",
        "0001-01-01",
        "1899-12-30 23:59:59.25",
        "1899-12-30 23:59:59.5",
        "1969-12-31 23:59:59.999999",
        "1970-01-01 00:00:00",
        "2024-03-01 00:00:00+05:30",
        "2024-02-29 19:00:00+00",
        "2024-03-01 00:00:00 +01:00",
        "2024-02-29T23:30:00Z",
        "2024-03-01 00:00:00.0000001",
        "2024-03-01 00:00:00-08",
        "9999-12-31 23:59:59.9999999",
        "12024-01-01",
        "infinity",
    ],
    clocks: ["-838:59:59", "-00:00:01.5", "-00:00:01", "00:00:00", "08:30:00+02", "08:00:00", "08:30", "23:59:59.999999", "838:59:59"],
    intervals: [
        "-1 years -2 mons +3 days -04:05:06",
        "-1 days",
        "-1 days +02:03:00",
        "-00:00:01",
        "00:00:05.1",
        "23:59:59",
        "1 day",
        "1 day 00:00:00.5",
        "9 days",
        "10 days -01:00:00",
        "10 days",
        "1 mon",
        "1 year 1 day",
    ],
    oracleIntervals: ["-01-02", "-100 00:00:00", "-01 02:00:00.5", "+00 00:00:01", "+99 23:59:59", "+100 00:00:00", "+01-00"],
    money: ["-$1,000.00", "-5,50 €", "$0.99", "1", "9.5", "CHF 10", "$999.00", "1.000,50 kr.", "$1,234,567.89"],
    addresses: ["9.0.0.1", "10.0.0.0/8", "10.0.0.0/16", "10.0.0.2", "10.0.0.10", "192.168.1.1"],
    arrays: [
        "{}",
        "{-9.5}",
        "{-9}",
        "{-9,1}",
        "{0}",
        "{9}",
        "{9,1}",
        "{9,10}",
        "{9,NULL}",
        "{9.5}",
        "{10}",
        "[0:1]={10,2}",
        "{{10,3},{1,2}}",
        "{NULL}",
    ],
    ranges: ["empty", "(,5)", "(,10)", "(,)", "[-2,1)", "[9,10)", "[9,10]", "[9,100)", "[9,)", "(9,10)", "[9.5,10)", "[10,11)"],
};

test("sort keys have the order of their values", () => {
    // For example, "-9.99" becomes "3499998000~" and "-9.9" becomes "349999800~": the tilde sorts
    // behind digits, so the longer number comes first.
    expect(sortedBy(numberKey, inOrder.numbers.toReversed())).toEqual(inOrder.numbers);
    // Offsets count: midnight at +05:30 is 18:30 UTC on the day before, which is earlier than
    // 19:00+00.
    expect(sortedBy(timeKey, inOrder.times.toReversed())).toEqual(inOrder.times);
    expect(sortedBy(timeKey, inOrder.clocks.toReversed())).toEqual(inOrder.clocks);
    expect(sortedBy(timeKey, inOrder.intervals.toReversed())).toEqual(inOrder.intervals);
    expect(sortedBy(timeKey, inOrder.oracleIntervals.toReversed())).toEqual(inOrder.oracleIntervals);
    expect(sortedBy(moneyKey, inOrder.money.toReversed())).toEqual(inOrder.money);
    expect(sortedBy(addressKey, inOrder.addresses.toReversed())).toEqual(inOrder.addresses);
    expect(sortedBy(numbersKey, inOrder.arrays.toReversed())).toEqual(inOrder.arrays);
    // An open lower bound adds a hyphen, which sorts behind the comma, so "(9,10)" follows even
    // "[9,)".
    expect(sortedBy(numbersKey, inOrder.ranges.toReversed())).toEqual(inOrder.ranges);
    const types = ["INTERVAL DAY TO SECOND", "money", "inet", "double precision[]", "varchar(3)"];
    // A type's first word decides, except for "double precision[]", which is matched whole.
    // Without an own order, as for "varchar(3)", the kind stays.
    expect(types.map((type) => sortKindOf({ name: "", type, kind: "text" }))).toEqual(["time", "money", "address", "numbers", "text"]);
    // All five have the digits 15 with one digit before the point, which gives "550000115".
    expect(new Set(["1.50", "1.5", "001.5", "15e-1", "+1.500"].map(numberKey)).size).toBe(1);
});

test("values that don't fit into a row are stored completely outside it", () => {
    // In turn: one unit too long, a surrogate pair across the cut, a zero character, half a pair,
    // and bytes with 502 hexadecimal digits.
    const values = ["x".repeat(501), `${"x".repeat(499)}😀`, "a\0b", "\ud83dx", new Uint8Array(251).fill(7)];
    for (const value of values) {
        expect(liesApart(value)).toBe(true);
        const { shown, whole } = encodeApart(value);
        expect(decodeWhole(whole)).toEqual(value);
        // The length counts the original's units, not the stored bytes: "a\0b" has 3, although it
        // is stored as 6 bytes.
        expect(whole.length).toBe(value.length);
        expect(shown.length).toBeLessThanOrEqual(500);
        expect(typeof shown === "string" && /[\0\p{Surrogate}]/u.test(shown)).toBe(false);
    }
    // These are at the limits: 500 units or 250 bytes still fit, and a complete surrogate pair
    // isn't odd.
    expect(["x".repeat(500), "", "😀", new Uint8Array(250)].some(liesApart)).toBe(false);
});
