// Real database servers for tests. The first test that needs a server starts it, all tests of the run share it, and it ends with them.
// Vitest runs `setup` once, in a separate process; tests call `databaseServer`.
import type { ChildProcess } from "node:child_process";
import { mkdtempSync, rmSync } from "node:fs";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { TestProject } from "vitest/node";
import { startMariadb } from "./mariadb.ts";
import { startMysql } from "./mysql.ts";
import { startPostgresql } from "./postgresql.ts";
import { startStorageEmulator } from "./storageEmulator.ts";

export interface DatabaseServer {
    port: number;
    /** The file with the server's certificate; see `makeCertificate`. */
    certificate: string;
}

/** Returns undefined if the server isn't installed. */
export type StartServer<Server = DatabaseServer> = (folder: string) => Promise<(Server & { process: ChildProcess }) | undefined>;

/** The tests of MariaDB run on MySQL if `PELQUIN_MYSQL` is the path of its program `mysqld`. */
export const onMysql = Boolean(process.env.PELQUIN_MYSQL);

const starts = {
    mariadb: onMysql ? startMysql : startMariadb,
    postgresql: startPostgresql,
    storage: startStorageEmulator,
} satisfies Record<string, StartServer<object>>;
type ServerName = keyof typeof starts;
type ServerOf<Name extends ServerName> = Omit<NonNullable<Awaited<ReturnType<(typeof starts)[Name]>>>, "process">;

declare module "vitest" {
    interface ProvidedContext {
        databaseServers: number;
    }
}

/**
 * The server on 127.0.0.1, or undefined if it isn't installed. Its tests are skipped then, but fail in CI.
 *
 *     const server = await databaseServer("mariadb");
 *     describe.runIf(server)("sessions", () => ...
 *
 * Tests that affect the complete server need one that no other file uses: `own` is its name. The window tests of Azure Storage share
 * "windows", since the rows that they click may not be visible in a tree with the containers of all tests.
 */
export async function databaseServer<Name extends ServerName>(name: Name, own = ""): Promise<ServerOf<Name> | undefined> {
    const { inject } = await import("vitest");
    const response = await fetch(`http://127.0.0.1:${inject("databaseServers")}/${name}/${own}`);
    if (!response.ok) {
        throw new Error(await response.text());
    }
    return ((await response.json()) as ServerOf<Name> | null) ?? undefined;
}

export default async function setup(project: TestProject): Promise<() => Promise<void>> {
    /** By path. */
    const running = new Map<string, Promise<object | null>>();
    const ends: (() => Promise<void>)[] = [];

    async function start(name: ServerName): Promise<object | null> {
        const folder = mkdtempSync(join(tmpdir(), `pelquin-${name}-`));
        ends.push(async () => rmSync(folder, { recursive: true, force: true }));
        const server = await starts[name](folder);
        if (!server) {
            if (process.env.CI) {
                throw new Error(`The tests need ${name}, which isn't installed.`);
            }
            console.warn(`Skipping the tests that need ${name}, which isn't installed.`);
            return null;
        }
        ends.unshift(async () => {
            if (server.process.exitCode === null) {
                const exited = new Promise((resolve) => {
                    server.process.once("exit", resolve);
                });
                // Its data isn't needed any more. PostgreSQL frees its shared memory only if it ends by itself.
                server.process.kill(name === "postgresql" ? "SIGQUIT" : "SIGKILL");
                await exited;
            }
        });
        const { process: _, ...found } = server;
        return found;
    }

    const asked = createServer((request, response) => {
        const path = request.url!;
        const server = running.get(path) ?? start(path.split("/")[1] as ServerName);
        running.set(path, server);
        server.then(
            (found) => response.end(JSON.stringify(found)),
            (error: Error) => response.writeHead(500).end(error.message),
        );
    });
    await new Promise<void>((resolve) => {
        asked.listen(0, "127.0.0.1", resolve);
    });
    project.provide("databaseServers", (asked.address() as AddressInfo).port);
    return async () => {
        asked.close();
        asked.closeAllConnections();
        for (const end of ends) {
            await end();
        }
    };
}
