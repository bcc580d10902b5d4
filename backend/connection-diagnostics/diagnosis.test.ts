/*
 * Runs diagnose against real and scripted servers and checks which step fails, what the user is
 * told and whether the offered remedy leads to a session. Tests that connect go through tryOut,
 * which folds the step reports into one record of last states. heal calls it twice: once to get a
 * problem, then again with the first remedy's change merged into the connection. Database servers
 * are looked up while the module loads, because runIf needs the answer when the suites are
 * declared. The suites share one temporary folder and a list of clean-up functions that runs after
 * the last test.
 */
import { createServer, type AddressInfo, type Server } from "node:net";
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir, userInfo } from "node:os";
import { join } from "node:path";
import { TLSSocket } from "node:tls";
import { afterAll, afterEach, beforeAll, describe, expect, test, vi } from "vitest";
import { certifiedName, makeCertificate } from "../../tools/certificate.ts";
import { databaseServer, onMysql } from "../../tools/databaseServers.ts";
import { freePort, hasSshServer, makeKey, startSshServer, type SshServer } from "../../tools/sshServer.ts";
import { startScriptedSqlServer } from "../../tools/scriptedSqlServer.ts";
import type { SavedConnection, SshTunnel, Target } from "../connections/savedConnection.ts";
import { isWrongPassword, refusalOf } from "../connections/refusals.ts";
import { openEngineSession } from "../sessions/openEngineSession.ts";
import type { Diagnosis, StepReport } from "./connectionDiagnosticsServiceTypes.ts";
import { diagnose } from "./diagnosisTask.ts";

const folder = mkdtempSync(join(tmpdir(), "pelquin-"));
/**
 * The functions are called in list order without waiting for each other, and this first one
 * deletes the folder as soon as it is called. Whatever still needs the folder while stopping has
 * to be put in front with unshift.
 */
const ends: (() => unknown)[] = [() => rmSync(folder, { recursive: true })];
afterAll(() => Promise.all(ends.map((end) => end())));

interface Tried extends Diagnosis {
    /** The last state of each step, with its text. */
    steps: Record<string, string>;
}

/**
 * Fills in a local MySQL connection and lets the given fields override it. A field passed as
 * undefined overrides too, which is how tests drop a database or an authority from a shared set of
 * values.
 */
async function tryOut(connection: Partial<SavedConnection>, secrets: Target["secrets"] = {}, trustedHostKey?: string): Promise<Tried> {
    const steps: Record<string, string> = {};
    const report = ({ step, state, text = "" }: StepReport): void => {
        // A later report replaces an earlier one, so a step that was done and is then reset reads
        // "open". The trim removes the space that is left when there is no text.
        steps[step] = `${state} ${text}`.trim();
    };
    const target: Target = {
        connection: { id: "a", engine: "mysql", name: "A", host: "127.0.0.1", ...connection },
        secrets,
        trustedHostKey,
    };
    return { ...(await diagnose(target, report)), steps };
}

/** Applies the first fix that is offered, as the window would. */
const heal = async (connection: Partial<SavedConnection>): Promise<Tried> =>
    tryOut({ ...connection, ...(await tryOut(connection)).problem?.remedies[0]?.change });

const server = await databaseServer("mariadb");
describe.runIf(server)("a server with TLS", () => {
    // The server's own certificate serves as the trusted authority, so verification succeeds
    // unless a test takes it away or changes the host.
    const { port, certificate: authorities } = server!;
    const good = { port, user: "root", database: "test", authorities };

    test("reports each step and the server's version", async () => {
        const { server: version, steps } = await tryOut(good);
        expect(version).toMatch(onMysql ? /^MySQL \d/ : /^MariaDB \d/);
        // toEqual also proves that no "proxy" or "tunnel" step is reported for a direct
        // connection. The times vary, so they are matched by pattern.
        expect(steps).toEqual({
            name: "done 127.0.0.1",
            port: expect.stringMatching(new RegExp(`^done ${port} answered after \\d+ ms$`)) as string,
            tls: `done TLS 1.3, certificate for ${certifiedName}`,
            "sign-in": expect.stringMatching(/^done root, \d+ ms$/) as string,
            database: "done test",
        });
        // With TLS off the step still ends as done, and its text says what that means for this
        // host.
        expect(await tryOut({ ...good, tls: "off" })).toMatchObject({
            server: version,
            steps: { tls: expect.stringContaining("Off") as string },
        });
    });

    test("names the step that failed, and leaves the following steps open", async () => {
        expect(await tryOut({ ...good, host: "no.such.invalid" })).toMatchObject({
            problem: { step: "name" },
            steps: { name: expect.stringMatching(/^failed/) as string, port: "open", database: "open" },
        });
        // Nothing should be listening on a free port, so the name resolves and the connection
        // attempt itself fails.
        expect(await tryOut({ ...good, port: await freePort() })).toMatchObject({
            problem: { step: "port" },
            steps: { name: "done 127.0.0.1", tls: "open" },
        });
        expect(await tryOut(good, { password: "wrong" })).toMatchObject({
            problem: { step: "sign-in", detail: expect.stringContaining("Access denied") as string },
            steps: { tls: expect.stringMatching(/^done/) as string, database: "open" },
        });
        // With "verify" the TLS check talks to the server before sign-in does, and the user must
        // still read about the wrong kind of server, not about missing encryption.
        for (const tls of ["off", "verify"] as const) {
            expect(await tryOut({ ...good, engine: "pgsql", tls })).toMatchObject({
                problem: { step: "sign-in", what: "Another kind of server answered." },
            });
        }
        // The session fails to open as a whole, so signIn never reports a user or time. The bare
        // "done" comes from diagnose, which completes the steps before the failed one.
        expect(await tryOut({ ...good, database: "none" })).toMatchObject({
            problem: { step: "database", what: "The server has no such database." },
            steps: { "sign-in": "done" },
        });
    });

    test("offers encryption if the user is required to use it", async () => {
        // A second session as root creates the user, since the diagnosis itself has no way to run
        // statements.
        const session = await openEngineSession(
            { connection: { id: "a", engine: "mysql", name: "A", host: "127.0.0.1", ...good }, secrets: {} },
            () => {},
        );
        // Discards results and messages; the statements matter only for their effect on the
        // server.
        const sink = { result: () => ({ add: () => undefined, end() {} }), message() {}, changed() {} };
        await session.run({ text: "create user careful require ssl" }, sink);
        // The undefined database replaces the one from good, so the new user signs in without
        // selecting a database.
        const careful = { ...good, user: "careful", database: undefined, tls: "off" } as const;
        expect((await tryOut(careful)).steps.tls).toBe("done Off: nothing leaves this computer");
        // The server turns this user away without TLS, so getting a version back proves that the
        // first remedy switched encryption on.
        expect(await heal(careful)).toMatchObject({ server: expect.any(String) as string });
        // The account belongs to the server, not to the session, and creating it again would fail
        // while it exists.
        await session.run({ text: "drop user careful" }, sink);
        await session.close();
    });

    test("sets the time zone for sessions, and reports one that the server doesn't know", async () => {
        expect(await tryOut({ ...good, timeZone: "+05:30" })).toMatchObject({ server: expect.any(String) as string });
        // The second value contains a quote and a statement. It has to come back whole in the
        // message, as the name of an unknown zone.
        for (const timeZone of ["Middle/Earth", "'; drop table x; --"]) {
            expect((await tryOut({ ...good, timeZone })).problem?.what).toBe(`The server doesn't know the time zone "${timeZone}".`);
        }
    });

    test("offers a fix for a certificate that isn't trusted or is for another name", async () => {
        const otherName = await tryOut({ ...good, host: "localhost" });
        expect(otherName.problem).toMatchObject({
            what: "The server's certificate is for another name.",
            advice: `It is for ${certifiedName}, 127.0.0.1; you entered localhost.`,
        });
        // The remedy sets serverName and leaves the host alone: the connection still goes to
        // localhost, while the certificate is compared with the name it was issued for.
        expect(await heal({ ...good, host: "localhost" })).toMatchObject({ server: expect.any(String) as string });
        const { problem } = await tryOut({ ...good, authorities: undefined });
        expect(problem).toMatchObject({ step: "tls", what: "The server's certificate is self-signed." });
        // Two faults at once: an untrusted certificate and a wrong name. Only the first is
        // reported, so its remedy must carry both the authority and the server name, or one click
        // would just lead to the next problem.
        expect(await heal({ ...good, authorities: undefined, host: "localhost" })).toMatchObject({ server: expect.any(String) as string });
        // "encrypt" skips the verdict on the certificate, so the missing authority doesn't matter.
        expect(await tryOut({ ...good, tls: "encrypt", authorities: undefined })).toMatchObject({ server: expect.any(String) as string });
    });
});

const postgresql = await databaseServer("postgresql");

test("SQL Server's words for a wrong Windows password and for a server in maintenance aren't taken literally", () => {
    // The first message speaks of a domain yet counts as a wrong password; the second says "Login
    // failed" yet doesn't. The words "Login failed" alone can't decide it.
    expect(isWrongPassword("mssql", "18452 Login failed. The login is from an untrusted domain.")).toBe(true);
    expect(isWrongPassword("mssql", "18401 Login failed for user 'anna'. Reason: Server is in script upgrade mode.")).toBe(false);
});

// The pg_hba.conf rows differ in their ending: "no encryption" means that TLS may help, whereas
// "SSL encryption" means that it was already in use, so no change is offered. The code may be
// followed by a colon or just a space.
test.each([
    [`28000: no pg_hba.conf entry for host "1.2.3.4", user "anna", database "shop", no encryption`, { tls: "verify" }],
    [`28000: pg_hba.conf rejects connection for host "1.2.3.4", user "anna", database "shop", no encryption`, { tls: "verify" }],
    [`28000: no pg_hba.conf entry for host "1.2.3.4", user "anna", database "shop", SSL encryption`, undefined],
    [`3D000: database "anna" does not exist`, { database: "postgres" }],
    ["08P01 SSL required", { tls: "verify" }],
    [`08P01 database "anna" does not exist`, { database: "postgres" }],
])("PostgreSQL's %s leads to the right fix", (said, change) => {
    expect(refusalOf("pgsql", said)?.remedies?.[0]?.change).toEqual(change);
});

describe.runIf(postgresql && hasSshServer)("through an SSH server", () => {
    let ssh: SshServer;
    let tunnel: SshTunnel;
    // A function, because tunnel gets its value in beforeAll, after this suite has been declared.
    const good = (): Partial<SavedConnection> => ({
        engine: "pgsql",
        port: postgresql!.port,
        user: "postgres",
        authorities: postgresql!.certificate,
        tunnel,
    });
    beforeAll(async () => {
        const keyFile = join(folder, "key");
        writeFileSync(join(folder, "authorized"), makeKey(keyFile));
        ssh = await startSshServer(folder, "server");
        // Goes in front, so that stopping the SSH server begins before its folder is deleted.
        ends.unshift(ssh.end);
        // The test server is reached as the account that runs the tests, signing in with the key
        // made above.
        tunnel = { sign: "key", host: "127.0.0.1", port: ssh.port, user: userInfo().username, keyFile };
    });
    // Without this, the changed HOME and PATH would carry over into later tests.
    afterEach(() => vi.unstubAllEnvs());

    test("an unknown server can be trusted with a button, and then the database is reached", async () => {
        // The first attempt must meet an unknown server, so the real home folder and the hosts
        // remembered there have to stay out of it.
        vi.stubEnv("HOME", folder);
        const { problem, steps } = await tryOut(good());
        expect(problem).toMatchObject({ step: "tunnel", remedies: [{ label: "Trust this key and test again" }] });
        expect(steps).toMatchObject({ port: "open", tls: "open" });
        const trusted = await tryOut(good(), {}, problem!.remedies[0]!.trustedHostKey);
        expect(trusted).toMatchObject({
            server: expect.stringMatching(/^PostgreSQL/) as string,
            steps: { tunnel: "done", tls: expect.stringContaining("TLS 1.3") as string },
        });
        // No fingerprint is passed this time: the approval given above has to be remembered.
        expect((await tryOut(good())).server).toBe(trusted.server);
        // The tunnel opens and only the database port behind it is closed, so the blame must fall
        // on the port, not on the SSH server.
        expect((await tryOut({ ...good(), port: await freePort() })).problem).toMatchObject({ step: "port" });
    });

    test("a failure of the system's ssh is reported at the SSH step, whatever the database driver reports", async () => {
        writeFileSync(join(folder, "ssh"), `#!/bin/sh\nexec /usr/bin/ssh -F /dev/null -o UserKnownHostsFile=/dev/null "$@"\n`, {
            mode: 0o755,
        });
        vi.stubEnv("PATH", `${folder}:${process.env.PATH}`);
        // With TLS off, the failure may surface only once the driver signs in; with "verify", the
        // TLS check meets it first. Both ways have to end at the tunnel step, with later steps set
        // back to open.
        for (const engine of ["pgsql", "mysql", "mssql", "oracle"] as const) {
            for (const tls of ["off", "verify"] as const) {
                const outcome = await tryOut({ ...good(), engine, database: "x", tls, tunnel: { ...tunnel, sign: "system" } });
                expect(outcome, `${engine} ${tls}`).toMatchObject({
                    problem: { step: "tunnel" },
                    steps: { port: "open", tls: "open", "sign-in": "open" },
                });
            }
        }
    });
});

describe("switching to TLS with other engines", () => {
    let proof: ReturnType<typeof makeCertificate>;
    let postgres: Server;
    beforeAll(async () => {
        proof = makeCertificate(folder);
        // A server that agrees to TLS, as PostgreSQL does, and closes the connection at sign-in.
        postgres = createServer((socket) => {
            socket
                .on("error", () => {})
                .once("data", (question) => {
                    // The first message decides: without the expected number at offset 4 it isn't
                    // a request for TLS, and the connection is dropped.
                    if (question.readUInt32BE(4) !== 80_877_103) {
                        socket.destroy();
                        return;
                    }
                    // The one-byte consent must go out in plain text before the TLS socket takes
                    // over the connection.
                    socket.write("S");
                    const options = { isServer: true, cert: readFileSync(proof.certificate), key: readFileSync(proof.key) };
                    // The "data" event fires for decrypted data, so the handshake completes and
                    // the certificate can be read before the socket is closed.
                    new TLSSocket(socket, options).on("error", () => {}).on("data", () => socket.destroy());
                });
        });
        await new Promise<void>((resolve) => {
            // Port 0 lets the system choose a free port, which address() can tell only once the
            // server listens.
            postgres.listen(0, "127.0.0.1", resolve);
        });
        ends.push(() => postgres.close());
    });

    test("PostgreSQL", async () => {
        const { port } = postgres.address() as AddressInfo;
        const secured = { engine: "pgsql", port, authorities: proof.certificate } as const;
        // Only the TLS step is checked, since this server ends each session at sign-in.
        expect((await tryOut(secured)).steps.tls).toBe(`done TLS 1.3, certificate for ${certifiedName}`);
        // The authority is already trusted here, so the change holds the name and nothing else.
        expect((await tryOut({ ...secured, host: "localhost" })).problem?.remedies[0]?.change).toEqual({ serverName: certifiedName });
    });

    test("SQL Server, with and without a certificate", async () => {
        const secured = await startScriptedSqlServer(() => undefined, { proof });
        const open = await startScriptedSqlServer(() => undefined);
        ends.push(secured.end, open.end);
        const connection = { engine: "mssql", host: "localhost", port: secured.port } as const;
        // No authority is given and localhost isn't in the certificate, so the remedy combines
        // both changes.
        expect((await tryOut(connection)).problem?.remedies[0]).toMatchObject({
            label: "Trust this certificate and test again",
            change: { authorities: readFileSync(proof.certificate, "utf8"), serverName: certifiedName },
        });
        expect((await tryOut({ ...connection, port: open.port })).problem).toMatchObject({
            what: "The server does not offer encryption.",
            remedies: [{ change: { tls: "off" } }],
        });
    });
});

test("a MySQL server that refuses this computer at once isn't said to have no encryption", async () => {
    const refusal = Buffer.from("\0\0\0\0\u00FF\u006A\u0004Host 'here' is not allowed to connect to this server", "latin1");
    // The first three bytes hold the length of what follows the four-byte header, lowest byte
    // first.
    refusal.writeUIntLE(refusal.length - 4, 0, 3);
    // Sends the refusal and closes without reading anything, so the client meets it where it
    // expects a greeting.
    const refusing = createServer((socket) => socket.on("error", () => {}).end(refusal));
    await new Promise<void>((resolve) => {
        refusing.listen(0, "127.0.0.1", resolve);
    });
    ends.push(() => refusing.close());
    const { port } = refusing.address() as AddressInfo;
    expect((await tryOut({ port, tls: "verify" })).problem?.what).toBe("The server doesn't accept connections from this computer.");
});

test("a SQLite file", async () => {
    const { problem, steps } = await tryOut({ engine: "sqlite", file: join(folder, "none.db") });
    expect(problem).toMatchObject({ step: "database", what: expect.stringContaining("There is no file") as string });
    // A file has no name, port or TLS to test, so no other step may be reported, not even as open.
    expect(Object.keys(steps)).toEqual(["database"]);
});
