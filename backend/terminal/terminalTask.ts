// Runs a shell with its terminal in a separate process, which ends with the shell.
import { spawnSync } from "node:child_process";
import { readFileSync, readdirSync, statSync } from "node:fs";
import { homedir } from "node:os";
import { platform } from "node:process";
import { spawn, type IPty } from "@lydell/node-pty";
import type { Task } from "../processes/tasks.ts";
import type { TerminalSize } from "./requests.ts";

export type TerminalOrder =
    | { do: "open"; size: TerminalSize; folder: string; environment: Record<string, string> }
    | { do: "type"; text: string }
    | { do: "resize"; size: TerminalSize }
    | { do: "taken"; bytes: number }
    | { do: "isBusy"; question: number }
    | { do: "close" };

export type TerminalReport = { written: Uint8Array } | { ended: number } | { question: number; isBusy: boolean };

/** How far the shell's output may be ahead of the screen before it is paused, and when it continues (bytes). */
const most = 512 * 1024;
const least = 256 * 1024;
/** Output is sent after this many pieces, or after this time (ms). */
const together = 32;
const gathering = 4;
/** How long a shell may take to end by itself (ms). */
const patience = 2000;
/** How long Windows may take to count a shell's processes (ms). */
const longestCount = 5000;

const shellOf = (): string =>
    platform === "win32" ? (process.env.COMSPEC ?? "cmd.exe") : (process.env.SHELL ?? (platform === "darwin" ? "/bin/zsh" : "/bin/bash"));

/** Whether the shell has started a program that is still running. If that can't be determined, the answer is yes. */
function mayHaveChildren(pid: number): boolean {
    if (platform === "win32") {
        const count = `@(Get-CimInstance Win32_Process -Filter 'ParentProcessId = ${pid}').Count`;
        const given = ["-NoProfile", "-NonInteractive", "-Command", count];
        return spawnSync("powershell.exe", given, { encoding: "utf8", windowsHide: true, timeout: longestCount }).stdout?.trim() !== "0";
    }
    if (platform !== "linux") {
        return spawnSync("pgrep", ["-P", String(pid)]).status !== 1;
    }
    try {
        return readdirSync(`/proc/${pid}/task`).some((task) => readFileSync(`/proc/${pid}/task/${task}/children`, "utf8").trim() !== "");
    } catch {
        return false;
    }
}

const isFolder = (path: string): boolean => path !== "" && (statSync(path, { throwIfNoEntry: false })?.isDirectory() ?? false);

const task: Task<TerminalOrder, TerminalReport> = (report) => {
    let shell: IPty | undefined;
    let open = 0;
    /** Output that hasn't been sent yet. The system delivers it in small pieces, and each message costs as much as a large one. */
    let gathered: Uint8Array[] = [];
    let sending: NodeJS.Timeout | undefined;

    function send(): void {
        clearTimeout(sending);
        sending = undefined;
        if (gathered.length > 0) {
            void report({ written: Buffer.concat(gathered) });
            gathered = [];
        }
    }

    function start({ size, folder, environment }: Extract<TerminalOrder, { do: "open" }>): void {
        shell = spawn(shellOf(), platform === "win32" ? [] : ["-l"], {
            name: "xterm-256color",
            cols: size.columns,
            rows: size.rows,
            cwd: isFolder(folder) ? folder : homedir(),
            // Bytes, since converting to text here would break characters that are split between two pieces.
            encoding: null,
            env: { ...process.env, COLORTERM: "truecolor", ...environment },
        });
        shell.onData((data) => {
            // On Windows, the output is text anyway.
            const written = typeof data === "string" ? Buffer.from(data) : (data as Uint8Array);
            gathered.push(written);
            open += written.length;
            if (open > most) {
                shell!.pause();
            }
            if (gathered.length >= together) {
                send();
            } else {
                sending ??= setTimeout(send, gathering);
            }
        });
        shell.onExit(async ({ exitCode }) => {
            send();
            await report({ ended: exitCode });
            process.exit();
        });
    }

    return (order) => {
        switch (order.do) {
            case "open":
                start(order);
                break;
            case "type":
                shell?.write(order.text);
                break;
            case "resize":
                shell?.resize(order.size.columns, order.size.rows);
                break;
            case "taken":
                open -= order.bytes;
                if (open < least) {
                    shell?.resume();
                }
                break;
            case "isBusy":
                void report({ question: order.question, isBusy: shell !== undefined && mayHaveChildren(shell.pid) });
                break;
            case "close":
                // Programs in the shell are told that the terminal has closed. Any that don't end are killed with this process.
                shell?.kill();
                setTimeout(() => process.exit(), patience);
                break;
        }
    };
};

export default task;
