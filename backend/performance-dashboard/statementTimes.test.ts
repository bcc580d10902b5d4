import { expect, test } from "vitest";
import { createStatementTimes } from "./statementTimes.ts";

test("sums that only grow tell what each statement took within the last hour", () => {
    const times = createStatementTimes();
    const minute = 60_000;
    const add = (at: number, ...sums: [id: string, runs: number, ms: number][]): void =>
        times.add(
            at * minute,
            sums.map(([id, runs, ms]) => ({ id, runs, ms, rows: runs })),
        );
    add(0, ["old", 100, 9000], ["cut", 5000, 90_000], ["new", 1, 100]);
    expect(times.lately()).toBeUndefined();
    add(1, ["old", 100, 9000], ["cut", 5000, 90_000], ["two", 1000, 100_000], ["new", 3, 400]);
    // The server has forgotten a part of "cut" meanwhile, and knows another one.
    // One of two plans of "two" has left its memory, while the other ran on.
    add(61, ["old", 101, 9010], ["cut", 4000, 80_000], ["two", 1200, 80_000], ["new", 4, 450], ["late", 2, 40]);
    expect(times.lately()).toEqual({
        since: minute,
        times: [
            { id: "new", runs: 1, ms: 50, rows: 1, share: 0.5 },
            { id: "late", runs: 2, ms: 40, rows: 2, share: 0.4 },
            { id: "old", runs: 1, ms: 10, rows: 1, share: 0.1 },
        ],
    });
    expect(times.everSince()[0]).toMatchObject({ id: "cut", runs: 4000, ms: 80_000 });
});
