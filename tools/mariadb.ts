import { execFile } from "node:child_process";
import { existsSync } from "node:fs";
import { dirname, join } from "node:path";
import { promisify } from "node:util";
import type { StartServer } from "./databaseServers.ts";
import { nobody, serverFolder, startServerProgram } from "./serverProgram.ts";
import { freePort } from "./sshServer.ts";

/** `PELQUIN_MARIADB` is the path of another version's `mariadbd`. */
const program =
    process.env.PELQUIN_MARIADB ?? ["/usr/sbin/mariadbd", "/opt/homebrew/bin/mariadbd", "/usr/local/bin/mariadbd"].find(existsSync);

/** User "root" without a password; an empty database "test". */
export const startMariadb = async (folder: string, ...options: string[]): ReturnType<StartServer> => {
    if (!program) {
        return undefined;
    }
    const { certificate, key, data } = serverFolder(folder);
    // When a server starts, it deletes the temporary tables of other servers if they are in the same folder.
    const small = ["--innodb-log-file-size=4M", "--innodb-flush-log-at-trx-commit=0", `--tmpdir=${folder}`];
    const base = dirname(dirname(program));
    const install = ["--no-defaults", `--basedir=${base}`, `--datadir=${data}`, "--auth-root-authentication-method=normal", ...small];
    await promisify(execFile)(join(base, "bin/mariadb-install-db"), install, nobody);
    const port = await freePort();
    const child = await startServerProgram(program, [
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
    ]);
    return { port, certificate, process: child };
};
