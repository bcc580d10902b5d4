/*
 * Checks how offered connections are matched with saved ones, and what is saved for them. Each
 * test builds an offer, plans it against one saved connection and passes the same offer and plan
 * on to takenOf, which finds entries by their index.
 */
import { expect, test } from "vitest";
import type { Offer } from "../../backend/connection-import/requests.ts";
import type { SavedConnection } from "../../backend/connections/savedConnection.ts";
import { planOf, takenOf } from "./importPlan.ts";

const live: SavedConnection = {
    id: "live",
    engine: "pgsql",
    name: "Shop live",
    host: "db.example",
    user: "anna",
    database: "shop",
    tls: "encrypt",
    production: true,
    tunnel: { sign: "agent", host: "gate.example" },
};
const offerOf = (format: Offer["format"], ...connections: Offer["connections"][number]["connection"][]): Offer => ({
    id: "1",
    format,
    connections: connections.map((connection) => ({ connection, hasSecrets: false })),
    leftOut: [],
});
/**
 * The place is the saved connection without id and name, so a test can offer the same database
 * under another identity.
 */
const { id: _, name, ...place } = live;

test("an existing connection is matched by its server, and keeps settings that another program's file doesn't have", () => {
    const offer = offerOf(
        "pgpass",
        { engine: "pgsql", host: "DB.example", user: "anna", database: "shop" },
        { engine: "mysql", host: "/run/mysqld.sock" },
    );
    const plan = planOf(offer, [live]);
    // Hosts are compared in lower case, so "DB.example" finds "db.example", while the saved result
    // keeps the offered spelling.
    expect(plan.map(({ twin }) => twin?.id)).toEqual(["live", undefined]);
    const [replaced, added] = takenOf(offer, plan, new Set([0, 1]), "replace", [live]);
    expect(replaced!.connection).toEqual({ ...live, host: "DB.example" });
    // The connection stays on this computer, so it needs no encryption.
    expect(added!.connection).toMatchObject({ host: "/run/mysqld.sock", tls: "off" });
});

test("an exported connection replaces the existing one completely, or is added with a new name and id", () => {
    // The host differs, so only the equal id can make this a match.
    const offer = offerOf("exported", { ...place, id: "live", name, production: undefined, host: "moved.example" });
    const plan = planOf(offer, [live]);
    expect(takenOf(offer, plan, new Set([0]), "replace", [live])[0]!.connection).not.toHaveProperty("production");
    const { connection } = takenOf(offer, plan, new Set([0]), "both", [live])[0]!;
    expect(connection).toMatchObject({ name: "Shop live (2)", host: "moved.example" });
    expect(connection.id).not.toBe("live");
});

test("several connections to the same database don't replace each other", () => {
    const offer = offerOf("exported", { ...place, id: "reports", name: "Reports" }, { ...place, id: "live", name }, { ...place, id: "x" });
    const plan = planOf(offer, [live]);
    // All three lead to the same database, but the id "live" is itself in the offer. This reserves
    // the saved connection for the second entry, and the others may not match it by place.
    expect(plan.map(({ twin }) => twin?.id)).toEqual([undefined, "live", undefined]);
    expect(new Set(takenOf(offer, plan, new Set([0, 1, 2]), "replace", [live]).map(({ connection }) => connection.id)).size).toBe(3);

    // Without ids both entries match the saved connection by place. The first replaces it and
    // keeps its name; the second is added and named after its database and host.
    const foreign = offerOf("addresses", place, place);
    const taken = takenOf(foreign, planOf(foreign, [live]), new Set([0, 1]), "replace", [live]);
    expect(taken.map(({ connection }) => [connection.id === "live", connection.name])).toEqual([
        [true, "Shop live"],
        [false, "shop on db.example"],
    ]);
});
