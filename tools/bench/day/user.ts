import type { Locator, Page } from "playwright-core";

/** Returns a generator of numbers from 0 to below 1. The same seed always gives the same numbers. */
export function randomNumbers(seed: number): () => number {
    let state = seed;
    return () => {
        state = (state + 0x6d2b79f5) | 0;
        let mixed = Math.imul(state ^ (state >>> 15), 1 | state);
        mixed = (mixed + Math.imul(mixed ^ (mixed >>> 7), 61 | mixed)) ^ mixed;
        return ((mixed ^ (mixed >>> 14)) >>> 0) / 2 ** 32;
    };
}

export type OpenTab = "script" | "table" | "page";

/** A person at the window, who knows what each tab is and waits until the result is visible. */
export class User {
    public readonly page: Page;
    /** The user's random choices, from 0 to below 1. */
    public random: () => number;
    /** By id. */
    public readonly tabs = new Map<string, OpenTab>();
    private readonly tables = new Map<string, string>();
    private readonly closed: [id: string, kind: OpenTab][] = [];
    private lastNumber = 1000;

    public constructor(page: Page, random: () => number) {
        this.page = page;
        this.random = random;
    }

    public oneOf<Thing>(things: readonly Thing[]): Thing {
        return things[Math.floor(this.random() * things.length)]!;
    }

    /** Returns a number that isn't used anywhere yet. */
    public newNumber(): number {
        return ++this.lastNumber;
    }

    public async press(...keys: string[]): Promise<void> {
        for (const key of keys) {
            await this.page.keyboard.press(key);
        }
    }

    private inFront(): Locator {
        // Not by its role, since elements behind an open menu have none.
        return this.page.locator('[role="tab"][aria-selected="true"]');
    }

    public async idInFront(): Promise<string> {
        return (await this.inFront().getAttribute("id"))!;
    }

    public tab(id: string): Locator {
        return this.page.locator(`[id="${id}"]`);
    }

    /** The elements of the active tab that match. */
    public shown(selector: string): Locator {
        return this.page.locator(`main [role="tabpanel"]:visible ${selector}`);
    }

    public treeItem(name: string): Locator {
        return this.page.getByRole("treeitem").filter({ has: this.page.getByText(name, { exact: true }) });
    }

    /** Resolves when another tab is active and its content is visible. */
    public async change(kind: OpenTab | undefined, act: () => Promise<void>): Promise<void> {
        const before = this.tabs.size > 0 ? await this.idInFront() : undefined;
        await act();
        if (before !== undefined) {
            await this.page.locator(`[role="tab"][aria-selected="true"]:not([id="${before}"])`).waitFor();
        }
        const id = await this.idInFront();
        if (kind) {
            this.tabs.set(id, kind);
        }
        const content = { script: ".code-editor :focus", table: ".grid-line:not([hidden]) .grid-cell", page: "*" };
        await this.shown(content[this.tabs.get(id)!]).first().waitFor({ state: "attached" });
    }

    public async goTo(id: string): Promise<void> {
        if ((await this.idInFront()) !== id) {
            await this.change(undefined, () => this.tab(id).click());
        }
    }

    /** Expands both databases in the tree, and opens two scripts on the server, which stay open all day. */
    public async begin(): Promise<void> {
        const folded = this.page.locator('[aria-expanded="false"]');
        for (const name of ["Sample shop", "Tables", "Ledger", "postgres", "Tables"]) {
            await this.treeItem(name).and(folded).locator(".twist").click();
        }
        await this.treeItem("pg_item").waitFor();
        this.tabs.set(await this.idInFront(), "script");
        await this.page.getByRole("button", { name: "New tab" }).click();
        await this.change("script", () => this.page.getByRole("menuitem", { name: "PostgreSQL script" }).click());
        await this.page.getByRole("button", { name: "Choose a connection" }).click();
        await this.page.getByRole("menuitemradio", { name: "Ledger" }).click();
        await this.shown(".code-editor :focus").waitFor({ state: "attached" });
        await this.newScript();
        const [first] = this.tabs.keys();
        await this.closeTab(first!);
    }

    /** Switches to a script and to the end of its text. */
    public async intoScript(): Promise<void> {
        await this.goTo(this.oneOf([...this.tabs].filter(([, kind]) => kind === "script").map(([id]) => id)));
        await this.shown(".code-editor").first().click();
        await this.press("Control+End");
    }

    public async newScript(): Promise<void> {
        await this.change("script", () => this.press("Control+T"));
        await this.page.keyboard.type(`-- ${this.newNumber()}`);
    }

    public async openTable(name: string): Promise<void> {
        const open = this.tables.get(name);
        if (open !== undefined && this.tabs.has(open)) {
            await this.goTo(open);
        } else {
            await this.change("table", () => this.treeItem(name).dblclick());
            this.tables.set(name, await this.idInFront());
        }
    }

    public async closeTab(id: string): Promise<void> {
        await this.goTo(id);
        await this.press("Control+W");
        await this.tab(id).waitFor({ state: "detached" });
        this.closed.push([id, this.tabs.get(id)!]);
        this.tabs.delete(id);
    }

    public async reopenTab(): Promise<void> {
        const last = this.closed.pop();
        if (last) {
            await this.change(last[1], () => this.press("Control+Shift+T"));
        }
    }
}
