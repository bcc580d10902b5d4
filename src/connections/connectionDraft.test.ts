import { expect, test } from "vitest";
import { readAddress } from "../../backend/connections/readAddress.ts";
import type { SavedConnection } from "../../backend/connections/savedConnection.ts";
import { withAddress } from "./connectionDraft.ts";

test("a pasted address changes what it names, and takes no kept password to another server", () => {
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
