import { spawn } from "node:child_process";
import { accessSync, constants } from "node:fs";
import { homedir } from "node:os";
import { delimiter, join } from "node:path";
import { env, platform } from "node:process";
import type { AgentEvent, StreamParser } from "./types.ts";

export interface AgentProgram {
    /** The program's usual name, for messages. */
    name: string;
    path: string;
    given: string[];
    /** Added to the user's own environment. */
    variables: Record<string, string>;
    folder: string;
    prompt: string;
    parser: StreamParser;
    /**
     * How long the program may be silent, in milliseconds. The limit doesn't apply during a tool call, which has its own limits and may
     * wait for the user.
     */
    longestSilence?: number;
}

/**
 * How long the processes have to end by themselves after the answer and after a request to stop, in milliseconds; and how much of their
 * error output is kept, in characters.
 */
const afterAnswer = 5000;
const lastMoment = 2000;
const keptComplaints = 4000;

/** Where installers put programs. A program that was started from the desktop often doesn't have the user's own PATH. */
const usualFolders =
    platform === "win32"
        ? [join(homedir(), ".local/bin"), join(env.APPDATA ?? homedir(), "npm")]
        : [join(homedir(), ".local/bin"), join(homedir(), ".claude/local"), "/opt/homebrew/bin", "/usr/local/bin"];

/**
 * `npmPackage` is the package that contains the program. On Windows, npm adds only a script to the PATH, and that can't be started
 * directly.
 */
export function findProgram(name: string, npmPackage: string): string | undefined {
    const files = platform === "win32" ? [`${name}.exe`, `node_modules/${npmPackage}/bin/${name}.exe`] : [name];
    return [...(env.PATH ?? "").split(delimiter), ...usualFolders]
        .filter((folder) => folder !== "")
        .flatMap((folder) => files.map((file) => join(folder, file)))
        .find((path) => {
            try {
                accessSync(path, constants.X_OK);
                return true;
            } catch {
                return false;
            }
        });
}

/** Runs an agent for one turn. Everything that it has started ends with it. */
export async function* runAgentProgram(
    { name, path, given, variables, folder, prompt, parser, longestSilence = 10 * 60_000 }: AgentProgram,
    signal: AbortSignal,
): AsyncGenerator<AgentEvent> {
    // A process group of its own, which can be ended together.
    const child = spawn(path, given, { cwd: folder, env: { ...env, ...variables }, detached: platform !== "win32", windowsHide: true });
    let isClosed = false;
    let failure: string | undefined;
    let complaints = "";
    const closed = new Promise<number | null>((resolve) => {
        child.on("close", (code) => {
            isClosed = true;
            resolve(code);
        });
    });
    child.on("error", (error) => (failure ??= `${name} can't be started: ${error.message}`));
    child.stderr.setEncoding("utf8").on("data", (said: string) => {
        complaints = (complaints + said).slice(-keptComplaints);
    });
    child.stdin.on("error", () => {});
    // Passed as input, because other users can read a program's arguments, and a prompt may look like an option.
    child.stdin.end(prompt);

    function endGroup(how: NodeJS.Signals): void {
        // After that, the process id may belong to another program.
        if (isClosed || child.pid === undefined) {
            return;
        }
        if (platform === "win32") {
            spawn("taskkill", ["/pid", String(child.pid), "/t", "/f"], { stdio: "ignore", windowsHide: true }).on("error", () => {});
            return;
        }
        try {
            process.kill(-child.pid, how);
        } catch {
            // The process has just ended.
        }
    }
    function stop(): void {
        endGroup("SIGTERM");
        setTimeout(() => endGroup("SIGKILL"), lastMoment).unref();
    }

    let hasEnded = false;
    const openCalls = new Set<string>();
    let silence: NodeJS.Timeout | undefined;
    function heard(): void {
        if (hasEnded) {
            return;
        }
        clearTimeout(silence);
        silence = setTimeout(() => {
            if (openCalls.size > 0) {
                heard();
            } else {
                failure ??= `${name} sent nothing for ${Math.round(longestSilence / 60_000)} minutes and was stopped. Send your message again.`;
                stop();
            }
        }, longestSilence);
    }

    function* follow(events: AgentEvent[]): Generator<AgentEvent> {
        for (const event of events) {
            if (event.kind === "toolCall") {
                openCalls.add(event.id);
            } else if (event.kind === "toolResult") {
                openCalls.delete(event.id);
            }
            if (event.kind === "ended" && !hasEnded) {
                hasEnded = true;
                clearTimeout(silence);
                silence = setTimeout(stop, afterAnswer);
            }
            yield event;
        }
    }

    signal.addEventListener("abort", stop);
    if (signal.aborted) {
        stop();
    }
    heard();
    try {
        for await (const bytes of child.stdout as AsyncIterable<Buffer>) {
            heard();
            yield* follow(parser.take(bytes));
        }
        yield* follow(parser.end());
        const code = await closed;
        if (!hasEnded && !signal.aborted) {
            const reason = complaints.trim()
                ? `Its message: ${complaints.trim()}`
                : `It gave no reason${code ? `, only the code ${code}` : ""}.`;
            failure ??= `${name} ended in the middle of its answer. Send your message again. ${reason}`;
            yield { kind: "ended", failure };
        }
    } finally {
        clearTimeout(silence);
        signal.removeEventListener("abort", stop);
        stop();
        await closed;
    }
}
