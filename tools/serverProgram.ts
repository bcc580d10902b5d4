import { type ChildProcess, type SpawnOptions, spawn } from "node:child_process";
import { chownSync, mkdirSync } from "node:fs";
import { join } from "node:path";
import { makeCertificate } from "./certificate.ts";

/** Database servers refuse to run as root. Where packages of them exist, this is the user id of "nobody". */
export const nobody = process.getuid?.() === 0 ? { uid: 65_534, gid: 65_534 } : {};

/** Gives files to the user that runs the servers. */
export function giveToServer(...paths: string[]): void {
    for (const path of paths) {
        if (nobody.uid) {
            chownSync(path, nobody.uid, nobody.gid);
        }
    }
}

/** Creates a certificate and an empty folder for the server's data. */
export function serverFolder(folder: string): { certificate: string; key: string; data: string } {
    const { certificate, key } = makeCertificate(folder);
    const data = join(folder, "data");
    mkdirSync(data, { mode: 0o700 });
    giveToServer(folder, data, certificate, key);
    return { certificate, key, data };
}

/** Starts a database server. Resolves when it accepts connections. */
export async function startServerProgram(program: string, args: string[], options: SpawnOptions = {}): Promise<ChildProcess> {
    const child = spawn(program, args, { ...nobody, ...options, stdio: ["ignore", "ignore", "pipe"] });
    await new Promise<void>((resolve, reject) => {
        let log = "";
        child.on("error", reject);
        child.on("exit", (code) => reject(new Error(`${program} ended with ${code}:\n${log}`)));
        child.stderr!.setEncoding("utf8").on("data", (text: string) => {
            log = `${log}${text}`.slice(-4000);
            if (/ready (for|to accept) connections/.test(log)) {
                resolve();
            }
        });
    });
    return child;
}
