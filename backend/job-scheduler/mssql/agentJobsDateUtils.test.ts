/*
 * Checks the conversions between the Agent's digit-pair numbers and text or seconds, in both
 * directions and with input that has to be refused.
 */
import { expect, test } from "vitest";
import { readAgentDuration, readAgentMoment, readAgentTime, writeAgentDate, writeAgentTime } from "./agentJobsDateUtils.ts";

test("the Agent's numbers are read exactly", () => {
    expect(readAgentMoment(20270101, 130500)).toBe("2027-01-01T13:05:00");
    expect(readAgentMoment(20270102, 500)).toBe("2027-01-02T00:05:00");
    // As a time, 0 is midnight; as a date, it means never.
    expect(readAgentMoment(20270102, 0)).toBe("2027-01-02T00:00:00");
    expect(readAgentMoment(0, 130500)).toBeUndefined();
    // 260304 is 26 hours, 3 minutes and 4 seconds; 1000001 is 100 hours and 1 second.
    expect([12, 1104, 260304, 1000001].map(readAgentDuration)).toEqual([12, 664, 93_784, 360_001]);
});

test("every time of a day can be converted to text and back, and invalid times and dates are refused", () => {
    // As 7 and 60 share no factor, these steps still reach every value of the seconds. Second
    // 3661, for example, becomes 10101.
    for (let second = 0; second < 86_400; second += 7) {
        const time = Math.floor(second / 3600) * 10_000 + (Math.floor(second / 60) % 60) * 100 + (second % 60);
        expect(writeAgentTime(readAgentTime(time))).toBe(time);
    }
    expect(["6:00", " 23:30 "].map(writeAgentTime)).toEqual([60_000, 233_000]);
    expect(["24:00", "12:60", "12", "12:5", "noon", ""].map(writeAgentTime)).toEqual(Array(6).fill(undefined));
    expect(writeAgentDate("2028-02-29")).toBe(20280229);
    // `Date` would turn 29 February 2027 into 1 March, so the day must be compared afterwards.
    expect(["2027-02-29", "2027-13-01", "1.1.2027", ""].map(writeAgentDate)).toEqual(Array(4).fill(undefined));
});
