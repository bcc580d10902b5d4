/*
 * Lets the app load recorded deadlocks from a scripted SQL Server and checks that they open as one
 * report. The server wraps the deadlock of a fixture in two events and picks its answers by words
 * in the batch. It has to listen before the window's connection is written, since that needs its
 * port.
 */
import { readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { test } from "vitest";
import { say, startScriptedSqlServer, textRows } from "../../../tools/scriptedSqlServer.ts";
import { windowForEachTest } from "../../../tools/windowTest.ts";

const report = readFileSync(join(import.meta.dirname, "../../deadlock/fixtures/key-locks.xdl"), "utf8");
/**
 * Takes the deadlock element with or without attributes, but not a longer name such as
 * deadlock-list. The s flag lets it span lines.
 */
const [deadlock = ""] = /<deadlock>.*<\/deadlock>|<deadlock .*<\/deadlock>/s.exec(report) ?? [];
const event = (at: string): [string, string] => [
    at,
    `<event name="xml_deadlock_report" timestamp="${at}"><data name="xml_report"><value>${deadlock}</value></data></event>`,
];

const server = await startScriptedSqlServer((batch) => {
    // The server's clock says 12:00, so the events at 11:30 and 11:20 lie within the last hour.
    if (batch.includes("'EngineEdition'")) {
        return textRows(["now", "edition"], [String(Date.parse("2027-01-02T12:00:00Z")), "3"]);
    }
    return batch.includes("fn_xe_file_target_read_file") && !batch.includes("MIN(")
        ? textRows(["at", "event"], event("2027-01-02T11:30:00.000Z"), event("2027-01-02T11:20:00.000Z"))
        : say.done({ last: true });
});

const window = windowForEachTest((userData) => {
    const connection = { id: "s", engine: "mssql", name: "Shop live", host: "127.0.0.1", port: server.port, user: "anna", tls: "off" };
    writeFileSync(join(userData, "connections.json"), JSON.stringify([connection]));
});

test("the deadlocks that a server has recorded open as a report", async () => {
    const { page } = window;
    await page.getByRole("treeitem").filter({ hasText: "Shop live" }).locator(".twist").click();
    await page.getByRole("treeitem").filter({ hasText: "Deadlocks" }).click({ button: "right" });
    await page.getByRole("menuitem", { name: "Deadlocks of the last hour" }).click();
    // Both events have to arrive as separate incidents, although their deadlocks are identical.
    await page.getByText("of 2").waitFor();
    await page.getByText("SPID 55 was the victim.").waitFor();
});
