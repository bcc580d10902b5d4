import { execFileSync, spawn } from "node:child_process";
import { once } from "node:events";
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { createServer, type AddressInfo, type Socket } from "node:net";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";

/** A compiled Java program for tests of the debugger. */
export interface JavaProgram {
    /** Starts the main class, which first connects to a debugger at this address. */
    start: (address: string) => StartedJava;
    remove: () => void;
}

export interface StartedJava {
    /** The program's complete output, available when it has ended. */
    output: Promise<string>;
    /** Resolves when the program has ended, with whether it failed. */
    failed: Promise<boolean>;
    /** Writes to the program's standard input. */
    say: (text: string) => void;
    kill: () => void;
}

/** `sources` are by path; the first one contains the main class. */
export function compileJava(sources: Record<string, string>): JavaProgram {
    const folder = mkdtempSync(join(tmpdir(), "pelquin-java-"));
    const files = Object.entries(sources);
    for (const [path, source] of files) {
        mkdirSync(dirname(join(folder, path)), { recursive: true });
        writeFileSync(join(folder, path), source);
    }
    execFileSync("javac", ["-g", "-encoding", "UTF-8", ...files.map(([path]) => path)], { cwd: folder });
    const main = files[0]![0].replace(/\.java$/, "").replaceAll("/", ".");
    return {
        start(address) {
            const agent = `-agentlib:jdwp=transport=dt_socket,server=n,suspend=y,address=${address}`;
            const child = spawn("java", [agent, "-Xshare:auto", "-cp", folder, main], { stdio: ["pipe", "pipe", "ignore"] });
            let output = "";
            child.stdout.setEncoding("utf8").on("data", (text: string) => {
                output += text;
            });
            // A program that was killed doesn't read its input any more.
            child.stdin.on("error", () => {});
            return {
                output: once(child, "close").then(() => output),
                failed: once(child, "close").then(([code]) => code !== 0),
                say: (text) => void child.stdin.write(text),
                kill: () => void child.kill("SIGKILL"),
            };
        },
        remove: () => rmSync(folder, { recursive: true }),
    };
}

/** Starts the program and waits for its connection, as a debugger does. */
export async function startForDebugger(program: JavaProgram): Promise<StartedJava & { socket: Socket }> {
    const server = createServer().listen(0, "127.0.0.1");
    await once(server, "listening");
    const started = program.start(`127.0.0.1:${(server.address() as AddressInfo).port}`);
    const [socket] = (await once(server, "connection")) as [Socket];
    server.close();
    return { ...started, socket };
}
