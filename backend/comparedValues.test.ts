/*
 * Checks how typed text is turned into something a column can be compared with. The outcome is a
 * text, a period with an exclusive end, or an error, and a helper reduces all three to one string
 * so that the tests can compare them in lists.
 */
import { expect, test } from "vitest";
import { comparedValue } from "./comparedValues.ts";

/**
 * A period takes precedence over the text and is shown in UTC, cut to minutes.
 */
const read = (kind: string, typed: string, isEqual = true, holdsAnyText = false): string => {
    try {
        const { text, period } = comparedValue(kind, typed, isEqual, holdsAnyText);
        return period ? [period.from, period.to].map((time) => time.toISOString().slice(0, 16)).join(" to ") : text;
    } catch {
        return "refused";
    }
};

// Each row has a kind, then inputs that come back unchanged, then inputs that are refused. "1.000"
// is refused for integers because it may mean a thousand.
test.each([
    ["integer", ["5", "-5", "1e3", "5.0", "1.5"], ["1.000", "1,5", "10-20", "5 %", "abc", "null"]],
    ["number", ["1.50", "NaN", "-Infinity"], ["1,5", "1.234,50", "$5", "0x64"]],
    [
        "date",
        ["2024-02-29", "2024-05-00", "infinity", "0044-03-15 BC"],
        ["2024-02-30", "2024-13", "06/15/2024", "2024061", "10:30", "today"],
    ],
    ["timestamp", ["2024-02-29 10:30:00.5"], ["2024-02-30 10:30", "2024-02-29 25:00", "1718000000"]],
    ["time", ["10:30:00.5", "-838:59:59"], ["1030", "noon"]],
    ["boolean", ["true"], ["2", "abc"]],
    ["text", ["1,5", "abc"], []],
])("a column of the kind %s is only compared with its own format", (kind, readable, refused) => {
    // The times here have fractions of a second or more than two digits for hours, since a plain
    // 10:30:00 would come back as a period.
    expect(readable.map((typed) => read(kind, typed))).toEqual(readable);
    expect(refused.map((typed) => read(kind, typed))).toEqual(refused.map(() => "refused"));
});

test("a short time stands for everything that begins with it", () => {
    // The end comes from adding 1 to the last part that was typed, and the date carries it over:
    // month 13 of 2024 is January 2025.
    expect(read("date", "2024-12")).toBe("2024-12-01T00:00 to 2025-01-01T00:00");
    expect(read("timestamp", "31.12.2024")).toBe("2024-12-31T00:00 to 2025-01-01T00:00");
    expect(read("timestamp", "2024-12-31 23")).toBe("2024-12-31T23:00 to 2025-01-01T00:00");
    expect(read("time", "23:59")).toBe("1970-01-01T23:59 to 1970-01-02T00:00");
});

test("dates and times are understood as other programs write them", () => {
    const dates = ["2024/6/5", "2024-6-5", "20240605", "5.6.2024", "2024-06-05 00:00:00", "2024-06-05T00:00:00.000Z"];
    // A complete day is no period for a date column, so the rewritten text itself is returned.
    expect(dates.map((typed) => read("date", typed))).toEqual(dates.map(() => "2024-06-05"));
    expect(read("timestamp", "5.6.2024 9:05")).toBe("2024-06-05T09:05 to 2024-06-05T09:06");
});

test("truth values can be written in several ways", () => {
    expect(["yes", "T", "1", "No"].map((typed) => read("boolean", typed))).toEqual(["true", "true", "true", "false"]);
    expect(["True", "false"].map((typed) => read("integer", typed))).toEqual(["1", "0"]);
});

test("in SQLite, any text can be a value, but the order of numbers and dates needs their format", () => {
    const typed = ["abc", "1,5", "5"];
    expect(typed.map((text) => read("number", text, true, true))).toEqual(typed);
    // "abc" passes because only digits with a decimal comma count as misread.
    expect(typed.map((text) => read("number", text, false, true))).toEqual(["abc", "refused", "5"]);
    // For an order, the slashes stay, since stored texts are compared as they are.
    expect([true, false].map((isEqual) => read("date", "2024/06/15", isEqual, true))).toEqual(["2024-06-15", "2024/06/15"]);
    expect(["10:30", "1718000000"].map((text) => read("timestamp", text, false, true))).toEqual(["refused", "1718000000"]);
});
