import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { setTimeout as wait } from "node:timers/promises";
import { afterAll, describe, expect, test } from "vitest";
import type { Handlers } from "../../desktop/requests.ts";
import { databaseServer, type DatabaseServer } from "../../tools/databaseServers.ts";
import { openWatchedSessions, type WatchedSessions } from "../../tools/sessionTest.ts";
import type { Target } from "../connections/savedConnection.ts";
import type { BackendSession } from "../sessions/backendSession.ts";
import { registerSessionBrowserIpcHandlers } from "./ipcHandlers.ts";
import type { SessionBrowserRequests } from "./requests.ts";
import type { ServerSession, SessionList } from "./sessionTypes.ts";

const ends: (() => Promise<void>)[] = [];
afterAll(async () => {
    for (const end of ends) {
        await end();
    }
});

/** Locks a row. */
const add = (row: number): string => `update stock set n = n + 1 where id = ${row}`;

interface Browser {
    watched: WatchedSessions;
    /** The requests of the list, with their plain types. */
    requests: {
        [Name in keyof SessionBrowserRequests]: (
            ...given: Parameters<SessionBrowserRequests[Name]>
        ) => Promise<ReturnType<SessionBrowserRequests[Name]>>;
    };
}

function openBrowser(connections: Record<string, Partial<Target["connection"]>>): Browser {
    const folder = mkdtempSync(join(tmpdir(), "pelquin-sessions-"));
    const watched = openWatchedSessions(folder, connections);
    ends.push(async () => {
        await watched.end();
        rmSync(folder, { recursive: true });
    });
    let handlers: Handlers<SessionBrowserRequests> | undefined;
    registerSessionBrowserIpcHandlers(
        { handle: (_channels: unknown, given: unknown) => void (handlers = given as Handlers<SessionBrowserRequests>) },
        {
            open: watched.open,
            targetOf: async (id) => ({ connection: { id, engine: "pgsql", name: id, tls: "off", ...connections[id] }, secrets: {} }),
        },
    );
    return { watched, requests: handlers as never };
}

/** Reads until the list is as it should be, and gives up after some seconds. */
async function readUntil({ requests }: Browser, fits: (list: SessionList) => boolean): Promise<SessionList> {
    for (let tries = 0; ; tries++) {
        const list = await requests.read({ connection: "root" }, false);
        if (fits(list) || tries > 50) {
            return list;
        }
        await wait(100);
    }
}

const servers = {
    pgsql: await databaseServer("postgresql"),
    mysql: await databaseServer("mariadb"),
};

const engines = {
    pgsql: {
        root: { user: "postgres", database: "postgres" },
        number: "select pg_backend_pid()",
        makeLogin: (name: string) => `create role ${name} login`,
        weakDatabase: "postgres",
        object: "row (0,1) of stock",
        headLock: { object: "stock", held: "changes rows (RowExclusiveLock)", isWaiting: false },
    },
    mysql: {
        root: { user: "root", database: "test" },
        number: "select connection_id()",
        makeLogin: (name: string) => `create user ${name}@localhost`,
        weakDatabase: "information_schema",
        object: "row of test.stock",
        headLock: { object: "test.stock", held: "1 row, exclusive (X)", isWaiting: false },
    },
};

describe.each(["pgsql", "mysql"] as const)("%s", (engine) => {
    const server = servers[engine] as DatabaseServer | undefined;
    const { root, number, makeLogin, weakDatabase, object, headLock } = engines[engine];
    const place = { engine, host: "127.0.0.1", port: server?.port };

    test.runIf(server)("a chain shows its sleeping head, which can be ended; then the next one has its turn", async () => {
        const browser = openBrowser({ root: { ...place, ...root } });
        const { watched, requests } = browser;
        const open = async (): Promise<[BackendSession, string]> => {
            const session = await watched.open("root");
            const [[id] = []] = await session.rows(number);
            return [session, String(id)];
        };
        const [setUp] = await open();
        await setUp.query("drop table if exists stock");
        await setUp.query("create table stock(id int primary key, n int)");
        await setUp.query("insert into stock values (1, 0), (2, 0), (3, 0)");
        const [[head, headId], [middle, middleId], [last, lastId]] = [await open(), await open(), await open()];
        for (const [session, row] of [
            [head, 1],
            [middle, 2],
        ] as const) {
            await session.query("begin");
            await session.query(add(row));
        }
        const second = middle.query(add(1));
        const third = last.query(add(2)).catch((error: Error) => error);

        const { sessions, waits, lacks, at } = await readUntil(browser, (list) => list.waits.length === 2);
        const found = (id: string): ServerSession => sessions.find((session) => session.id === id)!;
        expect(lacks).toBeUndefined();
        expect(Math.abs(at - Date.now())).toBeLessThan(10_000);
        expect(found(headId)).toMatchObject({ does: "sleeps", transactionSeconds: expect.any(Number), user: root.user });
        expect(found(middleId)).toMatchObject({ does: "waits", statement: add(1) });
        expect(waits).toEqual(
            expect.arrayContaining([
                { waiting: middleId, blocking: headId, object, seconds: expect.any(Number) },
                { waiting: lastId, blocking: middleId, object: expect.stringContaining("stock"), seconds: expect.any(Number) },
            ]),
        );
        expect(sessions.filter(({ stays }) => stays)).toHaveLength(1);
        expect((await requests.details({ connection: "root" }, found(headId))).locks).toContainEqual(headLock);
        expect(await requests.details({ connection: "root" }, found(lastId))).toMatchObject({ statement: add(2) });

        expect(await requests.end({ connection: "root" }, found(lastId), "statement")).toEqual({ is: "ended" });
        expect(await third).toBeInstanceOf(Error);
        expect(await requests.end({ connection: "root" }, found(headId), "session")).toEqual({ is: "ended" });
        await second;
        expect(await setUp.rows("select n from stock where id = 1")).toEqual([["0"]]);
        await middle.query("commit");
        expect(await setUp.rows("select n from stock order by id")).toEqual([["1"], ["1"], ["0"]]);
        await readUntil(browser, (list) => list.sessions.every(({ id }) => id !== headId));
        expect(await requests.end({ connection: "root" }, found(headId), "session")).toEqual({ is: "gone" });
    });

    test.runIf(server)("a login without the rights gets the statements that grant them, and they help", async () => {
        const { watched, requests } = openBrowser({
            root: { ...place, ...root },
            weak: { ...place, user: "browsing", database: weakDatabase },
            other: { ...place, user: "browsed", database: weakDatabase },
        });
        const admin = await watched.open("root");
        const grant = async (statement: string | undefined): Promise<void> => void (await admin.query(statement!));
        for (const name of ["browsing", "browsed"]) {
            await admin.query(makeLogin(name));
        }
        const other = await watched.open("other");
        const [[otherId] = []] = await other.rows(number);
        const before = await requests.read({ connection: "weak" }, false);
        await grant(before.lacks?.grant);
        const { lacks, sessions } = await requests.read({ connection: "weak" }, true);
        expect(lacks).toBeUndefined();

        const victim = sessions.find(({ id }) => id === otherId)!;
        expect(victim).toMatchObject({ user: "browsed", does: "sleeps" });
        const refused = await requests.end({ connection: "weak" }, victim, "session");
        expect(refused).toMatchObject({ is: "refused", text: expect.any(String) });
        await grant("grant" in refused ? refused.grant : undefined);
        await requests.read({ connection: "weak" }, true);
        expect(await requests.end({ connection: "weak" }, victim, "session")).toEqual({ is: "ended" });
    });
});
