import { execFileSync, spawn } from "node:child_process";
import { existsSync, mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { setTimeout as wait } from "node:timers/promises";

const programs = ["/usr/bin/dbus-daemon", "/usr/bin/gnome-keyring-daemon"];

/** Whether tests can have a real keyring. The gate installs it; where it can't, and outside CI, they are passed over. */
export const hasKeyring = process.platform === "linux" && (programs.every((program) => existsSync(program)) || Boolean(process.env.CI));

/**
 * Starts a real keyring, empty and unlocked, in a session bus of its own. Answers the bus' address, for programs'
 * DBUS_SESSION_BUS_ADDRESS, and what ends both.
 */
export async function startKeyring(): Promise<{ address: string; end: () => void }> {
    const home = mkdtempSync(join(tmpdir(), "pelquin-keyring-"));
    const address = `unix:path=${join(home, "bus")}`;
    const env = { PATH: process.env.PATH, HOME: home, XDG_RUNTIME_DIR: home, XDG_DATA_HOME: home, DBUS_SESSION_BUS_ADDRESS: address };
    const bus = spawn("dbus-daemon", ["--session", "--nofork", `--address=${address}`], { env, stdio: "ignore" });
    while (!existsSync(join(home, "bus"))) {
        await wait(20);
    }
    // It goes on behind, comes back when it is ready, and ends with its bus.
    execFileSync("gnome-keyring-daemon", ["--unlock", "--components=secrets"], { env, input: "test", stdio: ["pipe", "ignore", "ignore"] });
    return {
        address,
        end() {
            bus.kill();
            rmSync(home, { recursive: true, force: true });
        },
    };
}
