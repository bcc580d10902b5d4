/*
 * Sets up and starts a temporary MySQL server for a caller that provides the folder. The data
 * folder is initialized by one run of `mysqld`, and a second run then serves it on a free local
 * port. `startMysql` doesn't run the time zone statements.
 */
import { execFile } from "node:child_process";
import { writeFileSync } from "node:fs";
import { join } from "node:path";
import { promisify } from "node:util";
import type { StartServer } from "./databaseServers.ts";
import { giveToServer, nobody, serverFolder, startServerProgram } from "./serverProgram.ts";
import { freePort } from "./sshServer.ts";

/** Statements that add the time zone Test/Autumn. At the second 10,000, its offset changes from two hours to one. */
export const autumnZone: readonly string[] = [
    "replace into mysql.time_zone values (9999, 'N')",
    "replace into mysql.time_zone_name values ('Test/Autumn', 9999)",
    "replace into mysql.time_zone_transition values (9999, -2000000000, 1), (9999, 10000, 0)",
    "replace into mysql.time_zone_transition_type values (9999, 0, 3600, 0, 'W'), (9999, 1, 7200, 1, 'S')",
];

/** User "root" without a password; an empty database "test". `PELQUIN_MYSQL` is the path of MySQL's program `mysqld`. */
export const startMysql = async (folder: string, ...options: string[]): ReturnType<StartServer> => {
    const program = process.env.PELQUIN_MYSQL;
    // Without the variable there is no search for an installed server, and nothing is written to
    // the folder.
    if (!program) {
        return undefined;
    }
    const { certificate, key, data } = serverFolder(folder);
    const first = join(folder, "first.sql");
    // Initializing creates only the system's databases. The server runs this file when it starts,
    // which works because the data is new: a second start with it would find that "test" exists.
    writeFileSync(first, "create database test;\n");
    giveToServer(first);
    // Both runs need the same data folder, so they share these options.
    const common = [`--datadir=${data}`, "--mysqlx=0", `--tmpdir=${folder}`, "--innodb-redo-log-capacity=8M"];
    // This has to end before the server starts. It fails if the data folder already contains
    // files.
    await promisify(execFile)(program, ["--no-defaults", "--initialize-insecure", ...common], nobody);
    const port = await freePort();
    // The caller's options come last, so they win over the same options here.
    const child = await startServerProgram(program, [
        "--no-defaults",
        ...common,
        `--port=${port}`,
        "--bind-address=127.0.0.1",
        `--socket=${join(folder, "socket")}`,
        `--init-file=${first}`,
        `--ssl-cert=${certificate}`,
        `--ssl-key=${key}`,
        "--local-infile=1",
        "--secure-file-priv=",
        // The same on every machine.
        "--default-time-zone=+00:00",
        "--log-bin-trust-function-creators=1",
        "--innodb-flush-log-at-trx-commit=0",
        "--sync-binlog=0",
        ...options,
    ]);
    return { port, certificate, process: child };
};
