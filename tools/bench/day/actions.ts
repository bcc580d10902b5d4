/*
 * Performs the work of a simulated day in the window, one action at a time. `plannedDay` draws a
 * list of names by the weights in `actions`, and `act` performs one such name on a `User`. The
 * actions keep no state themselves: the open tabs and the last number used belong to the `User`.
 * So `act` must be awaited before the next call, and `begin` must have opened its two scripts
 * first.
 */
import type { User } from "./user.ts";

const tables = ["pg_item", "pg_category", "product", "sale"];
const mostTabs = 20;

async function typeLine(user: User, text: string): Promise<void> {
    await user.intoScript();
    await user.press("Enter");
    await user.page.keyboard.type(text);
    // The same few texts are typed again and again, so several lines can match. Without `last`,
    // `waitFor` would fail on more than one element.
    await user
        .shown(".view-line")
        .filter({ hasText: text.replaceAll(" ", "\u00a0") })
        .last()
        .waitFor();
    // Closes the suggestions without choosing one.
    await user.press("Escape");
}

async function runQuery(user: User): Promise<void> {
    await user.intoScript();
    // A new number tells the cells of this run from those of an earlier result.
    const number = user.newNumber();
    await user.press("Control+A");
    await user.page.keyboard.insertText(
        `with recursive n(i) as (select 1 union all select i + 1 from n where i < 3000) select ${number} as mark, i from n;`,
    );
    await user.press("F5");
    await user.shown('[role="gridcell"]').getByText(String(number), { exact: true }).first().waitFor();
}

async function saveCell(user: User): Promise<void> {
    await user.openTable("pg_item");
    const cell = user.shown('.grid-line:not([hidden]) [aria-colindex="5"]').nth(3);
    await cell.click();
    const text = `note ${user.newNumber()}`;
    await user.page.keyboard.type(text);
    await user.press("Enter");
    // Saving waits for the statement, since Control+S could otherwise come before the edit is
    // listed.
    await user.shown(".statements").getByText(text).waitFor();
    await user.press("Control+S");
    await user.shown(".statements").waitFor({ state: "detached" });
}

async function scrollTable(user: User): Promise<void> {
    await user.openTable("pg_item");
    await user.shown(".grid-line:not([hidden]) .grid-cell").first().click();
    await user.press("PageDown", "PageDown", "Control+End", "Control+Home");
}

/** Through the list of commands, with a connected tab in front. */
async function openPage(user: User): Promise<void> {
    await user.openTable("pg_item");
    const wanted = user.oneOf(["Server sessions", "Clone a database", "Compare rows"]);
    await user.press("F1");
    await user.page.keyboard.type(wanted);
    await user.change("page", () => user.press("Enter"));
}

async function lookUp(user: User): Promise<void> {
    await user.press("F1");
    await user.page.locator(".finder").waitFor();
    await user.page.keyboard.type("wrap");
    await user.press("Escape");
    await user.page.locator(".finder").waitFor({ state: "detached" });
}

async function searchTree(user: User): Promise<void> {
    const field = user.page.getByRole("searchbox", { name: "Find an object" });
    await field.click();
    await user.page.keyboard.type("categ");
    // "product" doesn't contain "categ", so its disappearance shows that the filter has been
    // applied. The field is emptied afterwards because `openTable` needs the item in the tree.
    await user.treeItem("product").waitFor({ state: "detached" });
    await field.fill("");
    await user.treeItem("product").waitFor();
}

async function closeOne(user: User): Promise<void> {
    // The first two stay open, so there is always a script with a connection.
    const ids = [...user.tabs.keys()].slice(2);
    if (ids.length > 0) {
        await user.closeTab(user.oneOf(ids));
    }
}

/** What people do all day, and how often. */
const actions: Record<string, [weight: number, act: (user: User) => Promise<void>]> = {
    type: [
        16,
        (user) => typeLine(user, user.oneOf(["-- later", "select name from pg_item where id = 5;", "update t set a = 2 where b = 3;"])),
    ],
    run: [14, runQuery],
    nextTab: [12, (user) => user.change(undefined, () => user.press(user.oneOf(["Control+Tab", "Control+Shift+Tab"])))],
    clickTab: [16, (user) => user.goTo(user.oneOf([...user.tabs.keys()]))],
    openTable: [8, (user) => user.openTable(user.oneOf(tables))],
    scrollTable: [5, scrollTable],
    saveCell: [6, saveCell],
    newScript: [5, (user) => user.newScript()],
    openPage: [5, openPage],
    closeTab: [7, closeOne],
    reopenTab: [4, (user) => user.reopenTab()],
    lookUp: [5, lookUp],
    searchTree: [3, searchTree],
};

/** The names of the day's actions, in order. */
export function plannedDay(length: number, random: () => number): string[] {
    // Repeats each name by its weight, which makes 106 entries. A random number of 0.5 picks index
    // 53, which is `clickTab`, as that fills 42 to 57.
    const all = Object.entries(actions).flatMap(([name, [weight]]) => Array.from({ length: weight }, () => name));
    return Array.from({ length }, () => all[Math.floor(random() * all.length)]!);
}

export async function act(user: User, name: string): Promise<void> {
    // Each pass removes one tab, since more than 20 tabs leave some beyond the two that `closeOne`
    // spares. The action can then open one more, so up to 21 are open afterwards.
    while (user.tabs.size > mostTabs) {
        await closeOne(user);
    }
    await actions[name]![1](user);
}
