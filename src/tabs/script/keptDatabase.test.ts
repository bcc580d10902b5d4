import { writeFileSync } from "node:fs";
import { join } from "node:path";
import { describe, test } from "vitest";
import { databaseServer } from "../../../tools/databaseServers.ts";
import { windowForAllTests } from "../../../tools/windowTest.ts";

const server = await databaseServer("mariadb");

describe.runIf(server)("with a server", () => {
    const window = windowForAllTests((userData) => {
        const shop = {
            id: "shop",
            engine: "mysql",
            name: "Shop",
            host: "127.0.0.1",
            port: server!.port,
            user: "root",
            database: "test",
            tls: "off",
        };
        const locked = { ...shop, id: "locked", name: "Locked", user: "anna" };
        writeFileSync(join(userData, "connections.json"), JSON.stringify([shop, locked]));
    });

    test("a script stays in the database chosen by USE, even with a new session or in a new tab", async () => {
        const { page } = window;
        const { keyboard } = page;
        const isElsewhere = () => page.getByRole("gridcell", { name: "elsewhere", exact: true }).waitFor();
        await page.getByRole("button", { name: "Choose a connection" }).click();
        await page.getByRole("menuitemradio", { name: "MySQL Shop" }).click();
        await page.locator(".bar .connection", { hasText: "Shop" }).waitFor();
        await keyboard.insertText("create database elsewhere; use elsewhere; kill connection_id()");
        await keyboard.press("F5");
        await page.getByRole("button", { name: "Connect again" }).click();
        await page.getByRole("button", { name: "Connect again" }).waitFor({ state: "detached" });
        await page.locator(".code-editor").click();
        await keyboard.press("Control+A");
        await keyboard.insertText("select database()");
        await keyboard.press("F5");
        await isElsewhere();

        await keyboard.press("Control+T");
        await page.locator(".code-editor :focus").waitFor({ state: "attached" });
        await keyboard.insertText("select database()");
        await keyboard.press("F5");
        await isElsewhere();

        // When the database is gone, choosing the connection again leaves it.
        const run = async (text: string): Promise<void> => {
            await page.locator(".code-editor:visible").click();
            await keyboard.press("Control+A");
            await keyboard.insertText(text);
            await keyboard.press("F5");
        };
        await run("drop database elsewhere");
        await page.getByText("DROP done").waitFor();
        await keyboard.press("Control+Shift+Tab");
        await page.getByText("DROP done").waitFor({ state: "hidden" });
        await run("kill connection_id()");
        await page.getByRole("button", { name: "Connect again" }).click();
        await page.getByText("Unknown database 'elsewhere'").waitFor();
        await page.locator(".connection:visible").click();
        await page.getByRole("menuitemradio", { name: "MySQL Shop" }).click();
        await page.getByRole("button", { name: "Connect again" }).waitFor({ state: "detached" });
        await run("select database()");
        await page.getByRole("gridcell", { name: "test", exact: true }).waitFor();

        await run("create database elsewhere");
        await page.getByText("1 row changed").locator("visible=true").waitFor();
        await page.locator(".connection:visible").click();
        await page.getByRole("menuitemradio", { name: "elsewhere" }).click();
        await page.locator(".connection:visible", { hasText: "elsewhere" }).waitFor();
        await run("select database(); drop database elsewhere");
        await isElsewhere();
        await page.getByText("DROP done").locator("visible=true").waitFor();
    });

    test("a mistyped password is asked for again at once", async () => {
        const { page } = window;
        await page.getByRole("button", { name: "Choose a connection" }).click();
        await page.getByRole("menuitemradio", { name: "MySQL Shop" }).click();
        await page.locator(".bar .connection", { hasText: "Shop" }).waitFor();
        await page.keyboard.insertText("create or replace user anna@localhost identified by 'right'");
        await page.keyboard.press("F5");
        await page.getByText("CREATE done").waitFor();
        await page.keyboard.press("Control+A");
        await page.keyboard.insertText("select user()");
        await page.locator(".connection:visible").click();
        await page.getByRole("menuitemradio", { name: "MySQL Locked" }).click();
        await page.locator(".bar:visible .connection", { hasText: "Locked" }).waitFor();
        await page.keyboard.press("F5");
        await page.getByText("none is saved for this connection").waitFor();
        await page.keyboard.type("wrong");
        await page.keyboard.press("Enter");
        await page.getByText("The server refused the one that Pelquin has.").waitFor();
        await page.keyboard.type("right");
        await page.keyboard.press("Enter");
        await page.getByRole("gridcell", { name: /^anna@/ }).waitFor();
    });
});
