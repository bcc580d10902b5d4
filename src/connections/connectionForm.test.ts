import { readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { createConnection } from "mysql2/promise";
import { describe, expect, test } from "vitest";
import { databaseServer } from "../../tools/databaseServers.ts";
import { windowForEachTest } from "../../tools/windowTest.ts";

const window = windowForEachTest();
const press = (name: string): Promise<void> => window.page.getByRole("button", { name, exact: true }).click();
const server = await databaseServer("mariadb");

describe.runIf(server)("a connection", () => {
    test("is pasted, fixed with the buttons that its test offers, connected, marked and removed, or typed", async () => {
        const { page, userData } = window;
        await press("New connection");
        const form = page.getByRole("tabpanel", { name: "New connection" });
        const serverField = form.getByRole("textbox", { name: "Server" });
        await serverField.evaluate((field, text) => {
            const clipboardData = new DataTransfer();
            clipboardData.setData("text", text);
            field.dispatchEvent(new ClipboardEvent("paste", { clipboardData, bubbles: true, cancelable: true }));
        }, `jdbc:mysql://localhost:${server!.port},other.example/nowhere?user=root`);
        await form.getByText("1 more address. A connection can only have one server").waitFor();
        await expect.poll(() => serverField.inputValue()).toBe(`localhost:${server!.port}`);
        await form.getByText("Encryption, tunnel").click();
        await form.getByLabel("Encryption", { exact: true }).selectOption("verify");
        await press("Test");
        await press("Trust this certificate and test again");
        await page.getByRole("heading", { name: "The server has no such database." }).waitFor();
        await form.getByLabel("Database").fill("test");
        await form.getByLabel("Name", { exact: true }).fill("Shop live");
        await form.getByLabel("Production").check();
        await press("Connect");

        await page.getByRole("tab", { name: /^Script 2/ }).waitFor();
        const connection = page.getByRole("treeitem", { name: "Shop live" });
        await expect.poll(() => connection.textContent()).toBe("MYShop liveProduction");
        const saved = JSON.parse(readFileSync(join(userData, "connections.json"), "utf8")) as object[];
        expect(saved.at(-1)).toMatchObject({
            name: "Shop live",
            database: "test",
            tls: "verify",
            production: true,
            serverName: "db.example.test",
        });

        await connection.click();
        await page.keyboard.press("Delete");
        await press("Remove Shop live");
        await connection.waitFor({ state: "detached" });

        // Enter reads a typed address, connects, and closes the form.
        await press("New connection");
        await serverField.and(page.locator(":focus")).waitFor();
        await page.keyboard.type(`mysql://root@127.0.0.1:${server!.port}/test\n`);
        await page.getByRole("treeitem", { name: "test on 127.0.0.1" }).waitFor();
        await form.waitFor({ state: "detached" });
    });

    test.runIf(process.platform === "linux")("asks for its password after a start, and again if the server refuses it", async () => {
        const { page, userData } = window;
        const root = await createConnection({ host: "127.0.0.1", port: server!.port, user: "root" });
        await root.query("create user asked@'127.0.0.1' identified by 'pä ss'");
        await root.query("create user asked@localhost identified by 'pä ss'");
        await root.end();
        const shop = { id: "a", engine: "mysql", name: "Webshop", port: server!.port, user: "asked", hasPassword: true, tls: "off" };
        writeFileSync(join(userData, "connections.json"), JSON.stringify([shop]));
        await page.reload();
        await page.getByRole("treeitem", { name: "Webshop" }).dblclick();
        const question = page.getByRole("alertdialog");
        await question.getByText("asks once after each start").waitFor();
        await question.locator("input:focus").waitFor();
        await page.keyboard.type("wrong\n");
        await question.getByText("The server refused the one that Pelquin has.").waitFor();
        await question.locator("input:focus").waitFor();
        await page.keyboard.type("pä ss\n");
        await page.getByRole("treeitem", { name: "MySQL Webshop" }).waitFor();
        await question.waitFor({ state: "detached" });
        await page.keyboard.type("select current_user()");
        await page.keyboard.press("Control+Enter");
        await page.getByRole("gridcell", { name: /^asked@/ }).waitFor();
    });
});
