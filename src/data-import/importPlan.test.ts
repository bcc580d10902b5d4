import { expect, test } from "vitest";
import type { GuessedColumn } from "../../backend/data-import/requests.ts";
import { plannedColumns, proposedName } from "./importPlan.ts";

const column = (name: string, more: Partial<GuessedColumn>): GuessedColumn => ({
    name,
    type: { kind: "date" },
    empty: "null",
    hasEmpty: false,
    ...more,
});

test("an answer about dates holds for the columns that leave it open, and for no others", () => {
    const columns = [column("ordered", { dayFirst: false }), column("born", { openDate: "03/04/2026" })];
    const form = { kind: "delimited", encoding: "utf-8", delimiter: ",", hasNames: true, width: 2 } as const;
    const planned = plannedColumns({ file: "x.csv", known: {}, columns: {}, dayFirst: true }, { columns, form }, "pgsql", [], undefined);
    expect(planned.map((own) => own.column?.dayFirst)).toEqual([false, true]);
});

test("a proposed name is one that the server keeps whole", () => {
    const name = proposedName("pgsql", "Продажи по регионам за первый квартал 2026 года", "new_table");
    expect(Buffer.byteLength(name)).toBeLessThan(63);
    expect("продажи_по_регионам_за_первый_квартал_2026_года").toContain(name);
});
