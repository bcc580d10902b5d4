import { execFileSync, spawn, type ChildProcess } from "node:child_process";
import { randomInt } from "node:crypto";
import { appendFileSync, existsSync, mkdirSync, readFileSync, writeFileSync } from "node:fs";
import { connect, createServer } from "node:net";
import { userInfo } from "node:os";
import { join } from "node:path";
import { setTimeout as wait } from "node:timers/promises";

const sshd = "/usr/sbin/sshd";

/** Whether tests can use a real SSH server. In CI, a missing one fails the tests; elsewhere they are skipped. */
export const hasSshServer = existsSync(sshd) || Boolean(process.env.CI);

/**
 * A port that nothing listens on. It is below the range from which systems assign free ports, so no other program takes it in the meantime.
 */
export async function freePort(): Promise<number> {
    for (;;) {
        const port = randomInt(10_000, 32_000);
        const isFree = await new Promise<boolean>((resolve) => {
            const server = createServer().once("error", () => resolve(false));
            server.listen(port, "127.0.0.1", () => server.close(() => resolve(true)));
        });
        if (isFree) {
            return port;
        }
    }
}

async function waitForPort(port: number): Promise<void> {
    for (let attempt = 0; attempt < 1000; attempt++) {
        const isOpen = await new Promise<boolean>((resolve) => {
            const socket = connect(port, "127.0.0.1", () => resolve(true));
            socket.on("error", () => resolve(false)).on("connect", () => socket.destroy());
        });
        if (isOpen) {
            return;
        }
        await wait(50);
    }
    throw new Error(`Nothing is listening on port ${port}.`);
}

export function makeKey(file: string, passphrase = "", type = "ed25519"): string {
    execFileSync("ssh-keygen", ["-q", "-t", type, "-N", passphrase, "-f", file]);
    return readFileSync(`${file}.pub`, "utf8").split(" ").slice(0, 2).join(" ");
}

export interface SshServer {
    port: number;
    /** The type and the key, as in lists of known hosts. */
    hostKey: string;
    process: ChildProcess;
    end(): Promise<void>;
}

/** A real SSH server on 127.0.0.1 that accepts this user with the keys in the folder's `authorized`. */
export async function startSshServer(folder: string, name: string): Promise<SshServer> {
    const home = join(folder, name);
    mkdirSync(home);
    if (userInfo().uid === 0) {
        mkdirSync("/run/sshd", { recursive: true });
    }
    const port = await freePort();
    const hostKey = makeKey(join(home, "host"));
    const authorized = join(folder, "authorized");
    appendFileSync(authorized, "");
    const settings = {
        Port: port,
        ListenAddress: "127.0.0.1",
        HostKey: join(home, "host"),
        PidFile: "none",
        AuthorizedKeysFile: authorized,
        StrictModes: "no",
        UsePAM: "no",
        PermitRootLogin: "yes",
        PasswordAuthentication: "no",
        KbdInteractiveAuthentication: "no",
    };
    writeFileSync(
        join(home, "config"),
        Object.entries(settings)
            .map(([key, value]) => `${key} ${value}\n`)
            .join(""),
    );
    const child = spawn(sshd, ["-D", "-e", "-f", join(home, "config")], { stdio: "ignore" });
    await waitForPort(port);
    return {
        port,
        hostKey,
        process: child,
        async end() {
            if (child.exitCode === null) {
                const ended = new Promise((resolve) => child.once("exit", resolve));
                child.kill();
                await ended;
            }
        },
    };
}
