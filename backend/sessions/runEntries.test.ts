/*
 * Checks which entries a log still accepts once it is full: a late error gets in, while an
 * endlessly repeated one is stopped.
 */
import { expect, test } from "vitest";
import type { ResultStore } from "../result-cache/resultStore.ts";
import type { Entry } from "./requests.ts";
import { mostEntries, RunEntries } from "./runEntries.ts";

const result: Entry = { statement: 0, kind: "result", id: "r", engine: "sqlite", columns: [], rows: 0, state: "complete", ms: 0 };
const error: Entry = { statement: 0, kind: "message", severity: "error", text: "duplicate key" };

test("the error that ends a long run is kept, but not a million errors of a loop", () => {
    const entries = new RunEntries({ add() {} } as unknown as ResultStore, () => {});
    const add = (entry: Entry): void => Array.from({ length: 3 * mostEntries }).forEach(() => entries.add(entry));
    add(result);
    entries.add(error);
    expect(entries.all.at(-1)).toBe(error);
    add(error);
    // 30,000 results and the first 10,000 errors stay, then one warning; the other 20,001 errors
    // are dropped, which makes 40,001.
    expect(entries.all).toHaveLength(4 * mostEntries + 1);
});
