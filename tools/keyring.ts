import { execFileSync, spawn } from "node:child_process";
import { existsSync, mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { setTimeout as wait } from "node:timers/promises";

const programs = ["/usr/bin/dbus-daemon", "/usr/bin/gnome-keyring-daemon"];

/** Whether tests can use a real keyring. In CI on Linux, a missing one fails the tests; elsewhere they are skipped. */
export const hasKeyring = process.platform === "linux" && (programs.every((program) => existsSync(program)) || Boolean(process.env.CI));

/**
 * Starts a real keyring, empty and unlocked, in a session bus of its own. Returns the address of the bus, for the DBUS_SESSION_BUS_ADDRESS
 * of programs, and a function that ends both.
 */
export async function startKeyring(): Promise<{ address: string; end: () => void }> {
    const home = mkdtempSync(join(tmpdir(), "pelquin-keyring-"));
    const address = `unix:path=${join(home, "bus")}`;
    const env = { PATH: process.env.PATH, HOME: home, XDG_RUNTIME_DIR: home, XDG_DATA_HOME: home, DBUS_SESSION_BUS_ADDRESS: address };
    const bus = spawn("dbus-daemon", ["--session", "--nofork", `--address=${address}`], { env, stdio: "ignore" });
    while (!existsSync(join(home, "bus"))) {
        await wait(20);
    }
    // The command returns when the keyring is ready. The keyring keeps running in the background and ends with its bus.
    execFileSync("gnome-keyring-daemon", ["--unlock", "--components=secrets"], { env, input: "test", stdio: ["pipe", "ignore", "ignore"] });
    return {
        address,
        end() {
            bus.kill();
            rmSync(home, { recursive: true, force: true });
        },
    };
}
