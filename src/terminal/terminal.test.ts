/*
 * Prepares a data folder with one connection and a switched-on assistant, then drives a single
 * terminal tab from opening to closing. The steps share one shell, so the output of a command is
 * awaited before the next command is sent.
 */
import { execFileSync } from "node:child_process";
import { writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { windowForEachTest } from "../../tools/windowTest.ts";

const window = windowForEachTest((userData) => {
    writeFileSync(
        join(userData, "connections.json"),
        JSON.stringify([{ id: "a", engine: "sqlite", name: "Shop", file: "x", assistant: "read" }]),
    );
    writeFileSync(join(userData, "assistant.json"), JSON.stringify({ isOn: true, port: 0 }));
});

/** Returns the running processes of a command, without zombies. */
const running = (command: string): string[] => {
    try {
        // pgrep exits with an error code if nothing matches, and `execFileSync` throws then. The
        // empty list below stands for that.
        return execFileSync("pgrep", ["-f", command], { encoding: "utf8" }).trim().split("\n");
    } catch {
        return [];
    }
};

test("a shell keeps up with a lot of output, can reach Pelquin's tools, and ends with its tab", async () => {
    const { page } = window;
    await page.getByRole("button", { name: "New tab" }).click();
    await page.getByRole("menuitem", { name: "Terminal" }).click();
    const lines = page.locator(".xterm-rows");
    const until = (text: string) =>
        expect.poll(async () => (await lines.textContent())!.replaceAll("\u00a0", " "), { timeout: 40_000 }).toContain(text);
    await until("Connections: Shop (reads)");
    // In a terminal, these keys belong to the shell, not to the commands of other tabs.
    await page.keyboard.type("echo wrong");
    // Clears the shell's input line. Otherwise "echo wrong" would stand before the next command.
    await page.keyboard.press("Control+U");
    const question = `const { PELQUIN_MCP_URL: url, PELQUIN_MCP_TOKEN: token } = process.env;
        fetch(url, { method: "POST", headers: { Authorization: "Bearer " + token } }).then(({ status }) => console.log(status));`;
    // The shell gets the script between single quotes, so it may contain double quotes but no
    // single ones. Its line break becomes a space, so that everything is typed as one line.
    const ask = `"${process.execPath}" -e '${question.replaceAll(/\s+/g, " ")}'`;
    // The terminal also shows the typed line, but with `$((6 * 7))` in it. The 42 can only come
    // from the shell's answer.
    await page.keyboard.type(`clear; echo "ä 😀 $((6 * 7))"; echo said $(${ask})\n`);
    await until("ä 😀 42");
    // The request is let in, but the server rejects it, since it is empty.
    await until("said 400");

    // In base64, 20,000,000 bytes become about 26.7 million characters.
    await page.keyboard.type("head -c 20000000 /dev/zero | base64 -w 100; clear; echo all $((1 + 1)) there\n");
    await until("all 2 there");

    await page.keyboard.type("sleep 4321\n");
    // The pattern matches "sleep 4321" but not its own spelling, so a process that merely has the
    // pattern in its command line isn't counted.
    await expect.poll(() => running("sleep 432[1]").length).toBeGreaterThan(0);
    await page.getByLabel(/^Close Terminal/).click();
    await page.getByRole("button", { name: "End it and close" }).click();
    await expect.poll(() => running("sleep 432[1]"), { timeout: 10_000 }).toEqual([]);
}, 90_000);
