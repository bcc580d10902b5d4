import { execFile, spawn } from "node:child_process";
import { chownSync, existsSync, mkdirSync } from "node:fs";
import { dirname, join } from "node:path";
import { promisify } from "node:util";
import { makeCertificate } from "./certificate.ts";
import type { StartServer } from "./databaseServers.ts";
import { freePort } from "./sshServer.ts";

/** The server refuses to run as root. Where packages of it exist, this is the user id of "nobody". */
const nobody = process.getuid?.() === 0 ? { uid: 65_534, gid: 65_534 } : {};
/** `PELQUIN_MARIADB` is the path of another version's `mariadbd`. */
const program =
    process.env.PELQUIN_MARIADB ?? ["/usr/sbin/mariadbd", "/opt/homebrew/bin/mariadbd", "/usr/local/bin/mariadbd"].find(existsSync);

/** User "root" without a password; an empty database "test". */
export const startMariadb = async (folder: string, ...options: string[]): ReturnType<StartServer> => {
    if (!program) {
        return undefined;
    }
    const { certificate, key } = makeCertificate(folder);
    const data = join(folder, "data");
    mkdirSync(data);
    for (const path of [folder, data, certificate, key]) {
        if (nobody.uid) {
            chownSync(path, nobody.uid, nobody.gid);
        }
    }
    // When a server starts, it deletes the temporary tables of other servers if they are in the same folder.
    const small = ["--innodb-log-file-size=4M", "--innodb-flush-log-at-trx-commit=0", `--tmpdir=${folder}`];
    const base = dirname(dirname(program));
    const install = ["--no-defaults", `--basedir=${base}`, `--datadir=${data}`, "--auth-root-authentication-method=normal", ...small];
    await promisify(execFile)(join(base, "bin/mariadb-install-db"), install, nobody);
    const port = await freePort();
    const child = spawn(
        program,
        [
            "--no-defaults",
            `--datadir=${data}`,
            `--port=${port}`,
            "--bind-address=127.0.0.1",
            `--socket=${join(folder, "socket")}`,
            `--ssl-cert=${certificate}`,
            `--ssl-key=${key}`,
            "--local-infile=1",
            // The same on every machine.
            "--default-time-zone=+00:00",
            // Most production servers have a binary log. It affects how long tables stay locked.
            "--log-bin=log",
            "--server-id=1",
            "--log-bin-trust-function-creators=1",
            ...small,
            ...options,
        ],
        { ...nobody, stdio: ["ignore", "ignore", "pipe"] },
    );
    await new Promise<void>((resolve, reject) => {
        let log = "";
        child.on("exit", (code) => reject(new Error(`MariaDB ended with ${code}:\n${log}`)));
        child.stderr.setEncoding("utf8").on("data", (text: string) => {
            log = `${log}${text}`.slice(-4000);
            if (log.includes("ready for connections")) {
                resolve();
            }
        });
    });
    return { port, certificate, process: child };
};
