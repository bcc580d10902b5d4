import { expect, test } from "vitest";
import { readAddress } from "../../backend/connections/readAddress.ts";
import type { SavedConnection } from "../../backend/connections/savedConnection.ts";
import { completed, currentDraft, withAddress } from "./connectionDraft.ts";

test("a pasted address only changes the settings it contains, and a saved password isn't used for another server", () => {
    const draft: SavedConnection = {
        id: "a",
        engine: "pgsql",
        name: "Shop",
        host: "db.example",
        port: 5433,
        user: "anna",
        hasPassword: true,
        tls: "off",
        timeZone: "Europe/Berlin",
        tunnel: { sign: "agent", host: "gate" },
    };
    const { port: _, ...usualPort } = draft;
    const { tls: __, ...otherServer } = usualPort;
    const forgotten = { password: "", assistantPassword: "" };
    for (const [address, changes, secrets] of [
        ["postgres://db.example:5433/stock", { ...draft, database: "stock" }, {}],
        ["postgres://bert@db.example:5433/stock", { ...draft, user: "bert", database: "stock" }, { password: "" }],
        ["postgres://db.example/stock", { ...usualPort, database: "stock" }, forgotten],
        ["postgres://other.example/shop", { ...otherServer, host: "other.example", database: "shop" }, forgotten],
        ["postgres://anna:new@other.example", { ...otherServer, host: "other.example" }, { ...forgotten, password: "new" }],
    ] as const) {
        const changed = withAddress(draft, {}, readAddress(address, "pgsql")!);
        expect(JSON.parse(JSON.stringify(changed)), address).toEqual({ draft: changes, secrets });
    }
});

test("an open form shows changes made elsewhere, and keeps what was typed", () => {
    const base: SavedConnection = { id: "a", engine: "pgsql", name: "Shop", host: "db", tls: "verify", assistant: "read", user: "anna" };
    const { assistant: _, ...saved }: SavedConnection = { ...base, host: "moved", user: "bert", production: true };
    const draft = { ...base, user: "carl", assistant: "ask" } as const;
    expect(currentDraft({ draft, base }, saved)).toEqual({ ...saved, user: "carl", assistant: undefined });
    expect(currentDraft({ draft, base }, base)).toBe(draft);
});

test("spaces around copied values aren't saved", () => {
    expect(completed({ id: "a", engine: "pgsql", host: " db ", user: "anna ", database: " shop\u00a0", tls: "off" })).toEqual({
        id: "a",
        engine: "pgsql",
        name: "shop on db",
        host: "db",
        user: "anna",
        database: "shop",
        tls: "off",
    });
});
