import { spawn } from "node:child_process";
import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { env, platform } from "node:process";
import type { Duplex } from "node:stream";
import type { SshTunnel } from "../connections/savedConnection.ts";
import { SocketStream } from "../network/socketStream.ts";
import { SshTunnelError, type SshTunnelFault } from "../sshTunnelErrors.ts";

/** In characters. Only the last lines of ssh's output matter. */
const keptOutput = 4000;

/**
 * The program that answers ssh's questions. It copies them to the error output, rejects an unknown server unless the user has trusted
 * exactly that key, and answers all other questions with the secret.
 */
const answerer = `#!/bin/sh
printf '%s\\n' "$1" >&2
case "$1" in
    *"(yes/no"*) printf '%s\\n' "\${PELQUIN_SSH_HOST_KEY:-no}" ;;
    *) [ -n "$PELQUIN_SSH_SECRET" ] && printf '%s\\n' "$PELQUIN_SSH_SECRET" ;;
esac
`;

const signs: [RegExp, SshTunnelFault][] = [
    [/REMOTE HOST IDENTIFICATION HAS CHANGED/, "host changed"],
    [/marked as revoked|REVOKED HOST KEY/i, "host revoked"],
    // If ssh can't ask anyone, it only prints the last of these messages.
    [/authenticity of host|No \S+ host key is known|Host key verification failed/, "host unknown"],
    [/Could not resolve hostname/, "name unknown"],
    [/administratively prohibited/, "tunnels forbidden"],
    [/open failed/, "destination unreachable"],
    [/Permission denied|Too many authentication failures/, "sign-in refused"],
    [/Timeout, server .* not responding/, "lost"],
    [/timed out/i, "silent"],
    [/Connection refused|No route to host|Network is unreachable|kex_exchange_identification/, "unreachable"],
];

/**
 * Connects to a port with the system's own ssh, so that the user's configuration, jump hosts, agents and hardware keys work as in a
 * terminal. Any failure, including a refused sign-in, destroys the stream.
 */
export function openSystemSsh(
    tunnel: SshTunnel,
    secret: string | undefined,
    trusted: string | undefined,
    host: string,
    port: number,
): Duplex {
    const folder = platform === "win32" ? undefined : mkdtempSync(join(tmpdir(), "pelquin-ssh-"));
    const variables: NodeJS.ProcessEnv = { ...env };
    if (folder) {
        variables.SSH_ASKPASS = join(folder, "answer");
        variables.SSH_ASKPASS_REQUIRE = "force";
        variables.PELQUIN_SSH_SECRET = secret;
        variables.PELQUIN_SSH_HOST_KEY = trusted;
        writeFileSync(variables.SSH_ASKPASS, answerer, { mode: 0o700 });
    }
    const settings = {
        ConnectTimeout: 15,
        ServerAliveInterval: 15,
        ServerAliveCountMax: 8,
        NumberOfPasswordPrompts: 1,
        // An existing shared connection may be used, but this one must not become one, since it ends with its session.
        ControlMaster: "no",
        ...(folder ? {} : { BatchMode: "yes" }),
    };
    const child = spawn(
        "ssh",
        [
            ...Object.entries(settings).flatMap(([name, value]) => ["-o", `${name}=${value}`]),
            ...(tunnel.user ? ["-l", tunnel.user] : []),
            ...(tunnel.port ? ["-p", String(tunnel.port)] : []),
            "-W",
            `${host.includes(":") ? `[${host}]` : host}:${port}`,
            "--",
            tunnel.host,
        ],
        // In a separate process group, so that Ctrl+C in a terminal doesn't end the tunnel before its session.
        { env: variables, detached: platform !== "win32", windowsHide: true },
    );
    let said = "";
    child.stderr.setEncoding("utf8").on("data", (text: string) => {
        said = (said + text).slice(-keptOutput);
    });
    const cleanUp = (): void => {
        if (folder) {
            rmSync(folder, { recursive: true, force: true });
        }
    };
    let stands = false;
    child.stdout.once("data", () => {
        stands = true;
        cleanUp();
    });
    const stream = new SocketStream(child.stdout, child.stdin, () => child.kill());
    const fail = (fault: SshTunnelFault, detail: string): void => {
        const fingerprint = /SHA256:[\w+/]{43}/.exec(said)?.[0];
        stream.destroy(new SshTunnelError(fault, { server: tunnel.host, detail, fingerprint, destination: `${host}:${port}` }));
    };
    child.on("error", (error: NodeJS.ErrnoException) => fail(error.code === "ENOENT" ? "no ssh" : "unclear", error.message));
    child.on("close", (code) => {
        cleanUp();
        if (code === 0) {
            stream.push(null);
        } else {
            fail(stands ? "lost" : (signs.find(([sign]) => sign.test(said))?.[1] ?? "unclear"), said.trim());
        }
    });
    return stream;
}
