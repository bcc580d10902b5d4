import { afterAll, expect, test } from "vitest";
import { createIpc } from "../../desktop/ipc.ts";
import { startDebuggedOracle } from "../../tools/debuggedOracle.ts";
import { startToolTest } from "../../tools/toolTest.ts";
import type { SavedConnection } from "../connections/savedConnection.ts";
import { registerMcpPackageTools, packageQueries } from "../mcp-packages/mcpPackageTools.ts";
import { registerOracleDebuggerIpcHandlers } from "../oracle-debugger/ipcHandlers.ts";
import { registerDebugSessionTools } from "./sessionTools.ts";

const oracle = startDebuggedOracle();
afterAll(() => oracle.end());
const areas = createIpc();
registerOracleDebuggerIpcHandlers(areas, oracle);
const ledger: SavedConnection = { id: "ledger", engine: "oracle", name: "Ledger", assistant: "ask" };
const { tools, gate, asked, answers, call } = startToolTest();
registerDebugSessionTools(tools, { connections: { state: async () => ({ connections: [ledger], questions: [] }) }, gate, areas });
registerMcpPackageTools(tools, {
    async within(_place, _call, work) {
        const session = await oracle.open("ledger");
        return work(session, "oracle").finally(() => session.close());
    },
});

const booking = { connection: "ledger", owner: "LEDGER", program: "BOOKING", routine: "book_month" };

test("a program is debugged step by step once the user allows it, and its output is returned at the end", async () => {
    answers(false);
    await expect(call("debug_program", booking)).rejects.toThrow("refused");
    expect(oracle.said.join("\n")).not.toMatch(/book_month/i);
    answers(true);
    const first = await call("debug_program", { ...booking, values: { P_MONTH: "2026-12-01" }, lines: [15] });
    expect(asked.at(-1)?.statements[0]).toMatch(/book_month\([^]*DATE '2026-12-01'/i);
    expect(first.text).toContain("0: BOOKING.BOOK_MONTH, line 15");
    const { session } = first.data as { session: string };
    expect((await call("debug_step", { session, step: "over" })).text).toContain("0: BOOKING.BOOK_MONTH, line 16");
    expect((await call("debug_variables", { session })).text).toContain("L_TOTAL");
    ledger.assistant = undefined;
    await expect(call("debug_variables", { session })).rejects.toThrow("hasn't opened Ledger");
    ledger.assistant = "ask";
    const end = await call("debug_stop", { session });
    expect(end.data).toMatchObject({ state: "ended" });
    await expect(call("debug_step", { session, step: "on" })).rejects.toThrow("debug_program");
}, 60_000);

test("packages are listed, and read with their errors", async () => {
    oracle.answer(packageQueries.list, "LEDGER|BOOKING|VALID|INVALID");
    oracle.answer(packageQueries.text, "1|PACKAGE BODY booking IS", "2|END;");
    oracle.answer(packageQueries.errors, "2|PLS-00103: Encountered the symbol");
    expect((await call("list_packages", { connection: "ledger" })).text).toBe("BOOKING: specification valid, body invalid");
    expect((await call("read_package", { connection: "ledger", name: "BOOKING", part: "body" })).text).toBe(
        "1: PACKAGE BODY booking IS\n2: END;\nError in line 2: PLS-00103: Encountered the symbol",
    );
});
