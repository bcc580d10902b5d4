/*
 * Checks which blocks `RowBlocks` requests as the view moves, and which cells it can show
 * afterwards. The source built here leaves its requests open in `asked`, so a test decides when
 * and how they end. Meanwhile `told` records what the listener hears, both arrivals and failures.
 */
import { expect, test } from "vitest";
import type { RowWindow } from "../../backend/sessions/requests.ts";
import { RowBlocks } from "./rowBlocks.ts";

interface Asked {
    first: number;
    count: number;
    firstColumn: number;
    answer: () => Promise<void>;
    fail: () => Promise<void>;
}

/** Rows whose cells contain their position. Each request waits until the test answers it. */
function slowRows(rowCount: number) {
    const asked: Asked[] = [];
    const told: string[] = [];
    const source = {
        value: async () => null,
        rows: (first: number, count: number, firstColumn: number, endColumn: number) =>
            new Promise<RowWindow>((resolve, reject) => {
                const settle = (end: () => void) => async (): Promise<void> => {
                    // Removed before it is settled, so `asked` holds only open requests and
                    // `asked[0]` is the oldest.
                    asked.splice(asked.indexOf(request), 1);
                    end();
                    // A timer runs after the pending promise callbacks, so `RowBlocks` has stored
                    // the block and sent its next requests by the time the test continues.
                    await new Promise((resolve) => setTimeout(resolve));
                };
                const rows = Array.from({ length: count }, (_, row) =>
                    Array.from({ length: endColumn - firstColumn }, (_, column) => `${first + row}/${firstColumn + column}`),
                );
                const request: Asked = {
                    first,
                    count,
                    firstColumn,
                    answer: settle(() => resolve({ rows, cut: [[1, 2, 5000]] })),
                    fail: settle(() => reject(new Error("gone"))),
                };
                asked.push(request);
            }),
    };
    const blocks = new RowBlocks(source, 100, rowCount, {
        arrived: (from, to) => told.push(`${from} to ${to}`),
        failed: ({ message }) => told.push(message),
    });
    return { blocks, asked, told };
}

const firsts = (asked: Asked[]): number[] => asked.map(({ first }) => first);

test("after a jump, blocks that are out of view are no longer fetched", async () => {
    const { blocks, asked } = slowRows(1_000_000);
    for (let row = 0; row < 900_000; row += 1000) {
        blocks.show(row, row + 40, [0]);
    }
    // The first `show` requests the blocks at rows 0 and 200, the second adds the one at 1000, and
    // then the limit of three is reached.
    expect(asked).toHaveLength(3);
    // Each answer frees a place, which goes to a block near the last view, at 899,000, 899,200 or
    // 898,800.
    while (firsts(asked).some((first) => first < 890_000)) {
        await asked[0]!.answer();
    }
    expect(firsts(asked)).toEqual(expect.arrayContaining([899_000]));
    while (asked.length > 0) {
        await asked[0]!.answer();
    }
    expect(blocks.cell(899_039, 7)).toBe("899039/7");
    expect(blocks.cell(500_000, 0)).toBeUndefined();
    // The source reports a cut at row 1, column 2 of each block, and this block starts at row
    // 899,000.
    expect(blocks.cutFrom(899_001, 2)).toBe(5000);
});

test("a failure is reported once, and the next scroll tries again", async () => {
    const { blocks, asked, told } = slowRows(100);
    blocks.show(0, 40, [0]);
    await asked[0]!.fail();
    expect(told).toEqual(["gone"]);
    // Nothing is requested until `show` is called again.
    expect(asked).toEqual([]);
    blocks.show(0, 40, [0]);
    await asked[0]!.answer();
    expect(blocks.cell(99, 0)).toBe("99/0");
    expect(told).toEqual(["gone", "0 to 100"]);
});

test("a block that was fetched while rows were still arriving is fetched again", async () => {
    const { blocks, asked } = slowRows(50);
    blocks.show(0, 40, [0]);
    await asked[0]!.answer();
    blocks.rowCount = 120;
    expect(blocks.cell(110, 0)).toBeUndefined();
    blocks.show(0, 40, [0]);
    // The block was requested with 50 rows, fewer than the 120 it could now have, so it is
    // requested whole. The old one stays readable until the answer replaces it.
    expect(asked.map(({ count }) => count)).toEqual([120]);
    expect(blocks.cell(49, 0)).toBe("49/0");
    await asked[0]!.answer();
    expect(blocks.cell(110, 0)).toBe("110/0");
});
