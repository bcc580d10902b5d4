/*
 * Drives the window through choosing tables for the assistant and checks that the files on disk
 * follow. The fixture writes a SQLite database and a connection to it into the user data folder;
 * the test then narrows the choice from the tree, sees it in a chat, narrows it again and removes
 * it.
 */
import { readdirSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { DatabaseSync } from "@photostructure/sqlite";
import { expect, test } from "vitest";
import { windowForEachTest } from "../../tools/windowTest.ts";

const window = windowForEachTest((userData) => {
    const file = join(userData, "shop.db");
    const database = new DatabaseSync(file);
    // Two tables and a view give the 3 in the counts below, since a view counts as a table there.
    database.exec(
        "create table orders (id integer primary key); create table salaries (id int); create view late as select id from orders",
    );
    database.close();
    writeFileSync(
        join(userData, "connections.json"),
        JSON.stringify([{ id: "shop", engine: "sqlite", name: "Shop", file, assistant: "read" }]),
    );
});

test("the user chooses what the assistant sees, finds it as files, and removes the choice", async () => {
    const { page, userData } = window;
    await page.getByRole("treeitem").filter({ hasText: "Shop" }).click({ button: "right" });
    await page.getByRole("menuitem", { name: "Choose what the assistant sees" }).click();
    await page.getByText("The assistant sees every table").waitFor();
    await page.getByRole("checkbox", { name: "The assistant sees salaries" }).uncheck();
    await page.getByText("sees 2 of 3 tables").waitFor();
    await page.getByText("Saved as files at").waitFor();
    const home = join(userData, "assistantSchemas");
    const [folder] = readdirSync(home);
    // salaries was unchecked, so two files remain, and the view has one just like a table. Sorting
    // makes the result independent of the order in which the folder is read.
    expect(readdirSync(join(home, folder!, "tables")).toSorted()).toEqual(["late.md", "orders.md"]);
    expect(readFileSync(join(home, folder!, "overview.md"), "utf8")).not.toContain("salaries");

    await page.getByRole("button", { name: /^New tab/ }).click();
    await page.getByRole("menuitem", { name: "Chat with the assistant" }).click();
    await page.getByRole("button", { name: "Choose a connection" }).click();
    await page.getByRole("menuitemradio", { name: /Shop/ }).click();
    await page.getByRole("button", { name: "Sees the schema of 2 tables" }).click();

    // The filter leaves orders alone in reach, so unchecking All of these takes the count from 2
    // to 1, and late remains.
    await page.getByPlaceholder("Find a table").fill("ord");
    await page.getByRole("checkbox", { name: "All of these" }).uncheck();
    await page.getByText("sees 1 of 3 tables").waitFor();
    await page.getByRole("button", { name: "Show it all tables" }).click();
    await page.getByText("The assistant sees every table").waitFor();
    // The page shows a choice before the back end has confirmed it, so the folder is polled until
    // it is empty.
    await expect.poll(() => readdirSync(home)).toEqual([]);
});
