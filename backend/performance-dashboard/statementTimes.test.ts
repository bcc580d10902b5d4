import { expect, test } from "vitest";
import { createStatementTimes } from "./statementTimes.ts";

test("running totals show how much time each statement took within the last hour", () => {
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
    // In the meantime, the server has dropped part of "cut" from its memory, and has a new statement. One of the two plans of "two" was
    // dropped, while the other continued to run.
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
