/*
 * Checks how rows become chart data, how labels are placed along a line and how the bound of an
 * axis is rounded. The cases call these functions directly with small results, without rendering a
 * chart.
 */
import { expect, test } from "vitest";
import type { ValueKind } from "../../backend/sessions/engineSession.ts";
import { roundBound } from "../pieces/roundBound.ts";
import { chartData, placesOf } from "./chartData.ts";

/**
 * Names the columns by position, so the second one is c1.
 */
const columns = (...kinds: ValueKind[]) => kinds.map((kind, at) => ({ name: `c${at}`, type: "", kind }));

test("times and numbers are drawn as lines and names as bars, and rows without numbers have no chart", () => {
    // "NaN" and null both become gaps, but the texts keep what the query returned.
    const rows = [
        ["2026-01-01", "5", null],
        ["2026-01-02", "NaN", "-2.50"],
    ];
    expect(chartData({ columns: columns("date", "number", "number"), rows })).toEqual({
        form: "lines",
        labels: ["2026-01-01", "2026-01-02"],
        series: [
            { name: "c1", values: [5, null], texts: ["5", "NaN"] },
            { name: "c2", values: [null, -2.5], texts: [null, "-2.50"] },
        ],
    });
    // The labels come from the first column without numbers, even if it isn't the first column.
    expect(chartData({ columns: columns("number", "text"), rows: [["3", "Kiel"]] })).toMatchObject({ form: "bars", labels: ["Kiel"] });
    expect(chartData({ columns: columns("text", "number"), rows: [["2026-04", "3"]] })).toMatchObject({ form: "lines" });
    // A lone column of numbers is the series itself, so its rows are numbered from 1.
    expect(chartData({ columns: columns("integer"), rows: [["3"]] })).toMatchObject({ form: "lines", labels: ["1"] });
    // Sorted as text, "10" would come before "9".
    const latest = [
        ["10", "1"],
        ["9", "2"],
    ];
    expect(chartData({ columns: columns("number", "number"), rows: latest })).toMatchObject({
        labels: ["9", "10"],
        series: [{ values: [2, 1] }],
    });
    // Names keep the order of the query.
    expect(chartData({ columns: columns("text", "number"), rows: latest })).toMatchObject({ labels: ["10", "9"] });
    expect(chartData({ columns: columns("text"), rows: [["3"]] })).toBeUndefined();
    // Bounds are rounded away from zero, also below it.
    expect([0, 3, 9.5, 214, -0.03].map(roundBound)).toEqual([0, 4, 10, 250, -0.04]);
    // 2 lies a quarter of the way from 1 to 5. The weeks are spaced equally instead, and a single
    // label is at 0.
    expect(
        [["1", "2", "5"], ["2026-01-01", "2026-01-02", "2026-01-05"], ["2026-W01", "2026-W02", "2026-W05"], ["7"]].map(placesOf),
    ).toEqual([[0, 0.25, 1], [0, 0.25, 1], [0, 0.5, 1], [0]]);
});
