/*
 * Checks which typed dates are rewritten with the year first and which stay as they were typed.
 */
import { expect, test } from "vitest";
import { typedDate } from "./typedDate.ts";

const read = (typed: string): string => typedDate("pgsql", "timestamp", typed);

test("a date with dots means the same on every server", () => {
    expect(["03.04.2024", "3.4.24 14:30", "31.12.1968, 08:00", "1.2.68"].map(read)).toEqual([
        "2024-04-03",
        "2024-04-03 14:30",
        "1968-12-31 08:00",
        "1968-02-01",
    ]);
    // These stay unchanged: in 12.31.2024 the month would be 31, and in 3.4.20245 a digit follows
    // the four-digit year.
    const others = ["2024-04-03", "12.31.2024", "1.2.3.4", "03/04/2024", "3.4.20245", "now"];
    expect(others.map(read)).toEqual(others);
    expect([typedDate("sqlite", "date", "3.4.2024"), typedDate("pgsql", "text", "3.4.2024")]).toEqual(["3.4.2024", "3.4.2024"]);
});
