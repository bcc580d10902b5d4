/*
 * Finds the connection files that exist on this computer. The candidate paths come from
 * environment variables, with defaults in the home or application data folder, and each is then
 * probed; one that can't be accessed is dropped without an error.
 */
import { access } from "node:fs/promises";
import { homedir } from "node:os";
import { join } from "node:path";
import { env, platform } from "node:process";

/** The default locations of connection files, according to the servers' documentation. */
function candidates(): string[] {
    const home = homedir();
    const applicationData = env.APPDATA ?? join(home, "AppData", "Roaming");
    const isWindows = platform === "win32";
    // An unset or empty ORACLE_HOME stays undefined or "" here, which the filter below removes.
    const oracleFolders = [env.TNS_ADMIN, env.ORACLE_HOME && join(env.ORACLE_HOME, "network", "admin")];
    return [
        env.PGPASSFILE ?? (isWindows ? join(applicationData, "postgresql", "pgpass.conf") : join(home, ".pgpass")),
        env.PGSERVICEFILE ?? (isWindows ? join(applicationData, "postgresql", ".pg_service.conf") : join(home, ".pg_service.conf")),
        ...(isWindows ? [] : [join(home, ".my.cnf")]),
        ...oracleFolders.filter((folder) => folder !== undefined && folder !== "").map((folder) => join(folder!, "tnsnames.ora")),
    ];
}

export async function usualFiles(): Promise<string[]> {
    const there = await Promise.all(
        candidates().map((path) =>
            access(path).then(
                () => [path],
                () => [],
            ),
        ),
    );
    // TNS_ADMIN may name the same folder as the one derived from ORACLE_HOME.
    return [...new Set(there.flat())];
}
