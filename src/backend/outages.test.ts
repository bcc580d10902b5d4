/*
 * Feeds real connection failures to outageAfter and checks which of them lead to another automatic
 * attempt. The first test uses a MariaDB server to compare an unreachable port, a refused login
 * and a session that breaks. The second needs no database: a local listener accepts each
 * connection and hangs up, as a proxy does whose server is down. Both end their sessions before
 * they delete the temporary folder.
 */
import { once } from "node:events";
import { mkdtempSync, rmSync } from "node:fs";
import { createServer, type AddressInfo } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, test } from "vitest";
import { explainedFailure } from "../../backend/connections/refusals.ts";
import { databaseServer } from "../../tools/databaseServers.ts";
import { openWatchedSessions } from "../../tools/sessionTest.ts";
import { freePort } from "../../tools/sshServer.ts";
import { isTryDue, outageAfter } from "./outages.ts";

/**
 * Awaited at the top level because `runIf` decides while the tests are being collected. Without a
 * server, the first test is skipped.
 */
const server = await databaseServer("mariadb");

test.runIf(server)("an unreachable server is tried again automatically, but one that refuses the login isn't", async () => {
    const folder = mkdtempSync(join(tmpdir(), "pelquin-outages-"));
    const place = { engine: "mysql", host: "127.0.0.1", database: "test" } as const;
    const sessions = openWatchedSessions(folder, {
        away: { ...place, port: await freePort(), user: "root" },
        refuses: { ...place, port: server!.port, user: "guarded" },
        ended: { ...place, port: server!.port, user: "root" },
    });
    const failureOf = (connection: string): Promise<unknown> => sessions.open(connection).catch((error: unknown) => error);
    const away = outageAfter(await failureOf("away"), undefined);
    // With no earlier outage, `since` is now, so the wait is max(5000, 0) = 5000 ms. The next
    // attempt lies in the future and isn't due yet.
    expect(away.nextTry).toBeGreaterThan(Date.now());
    expect(isTryDue(away)).toBe(false);
    const session = await sessions.open("ended");
    // The account gets a password, but the entry "refuses" above has none, so its login is turned
    // down.
    await session.query("create user guarded@localhost identified by 'a password'");
    // The start of the earlier outage is kept, and there is no `nextTry`: only the user may try
    // again.
    expect(outageAfter(await failureOf("refuses"), away)).toEqual({ since: away.since });

    // The server may send a message or just close the connection. The window gets the error's name as its kind.
    const ended = await session.query("kill connection_id()").catch((error: Error) => ({ ...error, kind: error.name }));
    expect(outageAfter(ended, undefined).nextTry).toBeDefined();
    await sessions.end();
    rmSync(folder, { recursive: true });
});

test.each(["mssql", "mysql", "oracle", "pgsql"] as const)(
    "%s: a server that is down behind a proxy is tried again automatically",
    async (engine) => {
        const folder = mkdtempSync(join(tmpdir(), "pelquin-outages-"));
        // Port 0 lets the system pick a free one. The empty error listener is needed because a
        // socket error without a listener would end the test process.
        const proxy = createServer((client) => client.on("error", () => {}).end()).listen(0, "127.0.0.1");
        await once(proxy, "listening");
        const { port } = proxy.address() as AddressInfo;
        const sessions = openWatchedSessions(folder, { shop: { engine, host: "127.0.0.1", port, user: "anna", database: "shop" } });
        const failure = await sessions.open("shop").catch((error: unknown) => error);
        expect(outageAfter(explainedFailure(engine, failure), undefined).nextTry).toBeDefined();
        await sessions.end();
        proxy.close();
        rmSync(folder, { recursive: true });
    },
);
