/*
 * Turns failures of SSH tunnels into errors that tell the user what happened and what to do. A
 * table holds the sentences for each fault, and the error's constructor fills them in with the
 * circumstances, such as the server and its fingerprint. Errors of the ssh2 library are first
 * sorted into one of these faults by their reason, level or message, while other code can name a
 * fault directly.
 */
import type { ConnectionStep } from "./connection-diagnostics/connectionDiagnosticsServiceTypes.ts";
import { ConnectError } from "./network/connectError.ts";

interface Circumstances {
    /** The SSH server, with its port if that isn't the default. */
    server: string;
    /** The original message of ssh or the server. */
    detail?: string;
    /** The fingerprint of the key that the server presented. */
    fingerprint?: string;
    /** The destination of the tunnel. */
    destination?: string;
}

/**
 * Without a `step`, the fault counts for the step "tunnel". `advice` is a function only where the
 * text depends on the circumstances.
 */
interface Words {
    step?: ConnectionStep;
    what: (about: Circumstances) => string;
    advice: string | ((about: Circumstances) => string);
}

/**
 * `as const satisfies` checks each entry against `Words` but keeps the exact keys, from which
 * `SshTunnelFault` is derived. A new entry here is thus a new fault that can be used at once.
 */
const faults = {
    "name unknown": {
        what: ({ server }) => `There is no computer with the name of the SSH server, "${server}".`,
        advice: "Check its spelling. Names in a company's network may need its VPN.",
    },
    unreachable: {
        what: ({ server }) => `The SSH server ${server} can't be reached.`,
        advice: "Check its name and port, and whether it can be reached from this network or needs a VPN.",
    },
    silent: {
        what: ({ server }) => `The SSH server ${server} did not answer in time.`,
        advice: "Try again, or check whether a firewall blocks the connection.",
    },
    "host unknown": {
        what: ({ server }) => `The SSH server ${server} is not known on this computer.`,
        // With a fingerprint, the user can compare it and trust the key from here. Without one
        // there is nothing to compare, so the advice leads to a terminal, where ssh shows the key.
        advice: ({ server, fingerprint }) =>
            fingerprint
                ? `Ask its administrator whether its key is ${fingerprint}. To trust it, test the connection.`
                : `Run "ssh ${server}" in a terminal. It shows the server's key and lets you trust it.`,
    },
    "host changed": {
        what: ({ server, fingerprint }) => `The SSH server ${server} has a different key than before: ${fingerprint ?? "unknown"}.`,
        advice: "Either it was reinstalled, or someone is intercepting the connection. Ask its administrator. If the new key is correct, remove the old one from the file known_hosts.",
    },
    "host revoked": {
        what: ({ server, fingerprint }) => `The key of the SSH server ${server} was revoked: ${fingerprint ?? "unknown"}.`,
        advice: "Don't use this server until its administrator has given it a new key.",
    },
    "host certificate": {
        what: ({ server }) => `The SSH server ${server} identifies itself with a certificate, which only the system's own ssh can check.`,
        advice: `Choose "SSH using my own configuration".`,
    },
    "sign-in refused": {
        what: ({ server }) => `The SSH server ${server} refused the sign-in.`,
        advice: "Check the user and the password, the key or the keys in your agent.",
    },
    "key unreadable": {
        // The detail is part of the sentence here, as it is in "unclear"; `formatSshTunnelError`
        // takes care not to repeat it.
        what: ({ detail }) => `The key for the SSH server can't be read: ${detail ?? "the file is damaged"}.`,
        advice: "Choose the file with the private key.",
    },
    "passphrase wrong": {
        what: () => "The passphrase for the SSH key is wrong.",
        advice: "Type the key's passphrase again.",
    },
    "agent missing": {
        what: () => "No SSH agent with a key is running on this computer.",
        advice: `Start it and add the key with "ssh-add", or choose the key's file here.`,
    },
    "no ssh": {
        what: () => "The program ssh is not installed on this computer.",
        advice: "Install OpenSSH, or enter the server, user and key here.",
    },
    "tunnels forbidden": {
        what: ({ server }) => `The SSH server ${server} doesn't allow tunnels.`,
        advice: `Its administrator can allow them with "AllowTcpForwarding yes".`,
    },
    "destination unreachable": {
        step: "port",
        // Belongs to the step "port" because the SSH server itself answered, and only the
        // connection from there to the destination failed.
        what: ({ server, destination }) => `The SSH server ${server} can't reach ${destination ?? "the database server"}.`,
        advice: "Check the name and port as seen from the SSH server: a database on that computer itself is at localhost.",
    },
    lost: {
        what: ({ server }) => `The SSH tunnel through ${server} was lost, and the session with it.`,
        advice: "Connect again to continue.",
    },
    unclear: {
        what: ({ server, detail }) => `The SSH tunnel through ${server} could not be opened${detail ? `: ${detail}` : ""}.`,
        advice: `Try the same in a terminal with "ssh -v".`,
    },
} as const satisfies Record<string, Words>;

export type SshTunnelFault = keyof typeof faults;

/**
 * Carries the fault and its circumstances besides the text, so that callers can react to the kind
 * of failure or use the fingerprint without searching the message.
 */
export class SshTunnelError extends ConnectError {
    override readonly name = "SshTunnelError";
    readonly fault: SshTunnelFault;
    readonly about: Circumstances;

    constructor(fault: SshTunnelFault, about: Circumstances, options?: ErrorOptions) {
        // The annotation widens the entry to `Words`. Otherwise `step`, which most entries lack,
        // couldn't be read from the union of their exact types.
        const { step = "tunnel", what, advice }: Words = faults[fault];
        // The sentences are built once, here. Changing `about` afterwards doesn't change them.
        super(step, what(about), typeof advice === "string" ? advice : advice(about), options);
        this.fault = fault;
        this.about = about;
    }
}

export const isSshTunnelError = (error: unknown): error is SshTunnelError => error instanceof SshTunnelError;

/** Returns what happened and what to do, followed by ssh's own message on a separate line. */
export function formatSshTunnelError({ message, about: { detail } }: SshTunnelError): string {
    // Adds the detail only if the message lacks it. For "sign-in refused" it comes on a second
    // line, while "key unreadable" already contains it. An empty detail adds no line.
    return detail && !message.includes(detail) ? `${message}\n${detail}` : message;
}

/** Properties that the SSH library adds to its errors. */
interface SshClientError extends Error {
    level?: string;
    code?: string | number;
    /** Why the server refused to open a stream, by the protocol's codes. */
    reason?: number;
}

/**
 * A reason that isn't listed, such as 4, becomes "unclear".
 */
const refusals: Record<number, SshTunnelFault> = { 1: "tunnels forbidden", 2: "destination unreachable" };

/**
 * Goes from the most specific sign to the vaguest: the server's reason for refusing a stream, then
 * the library's level, and the message text last.
 */
function faultOf({ level, code, reason, message }: SshClientError): SshTunnelFault {
    // Compared with `undefined` rather than tested for truth, so that a reason of 0 would also
    // count as a refusal.
    if (reason !== undefined) {
        return refusals[reason] ?? "unclear";
    }
    switch (level) {
        case "client-authentication":
            return "sign-in refused";
        case "client-timeout":
            return "silent";
        case "client-dns":
            return "name unknown";
        case "client-socket":
            // A name that can't be resolved also arrives as a socket error. ENOTFOUND tells it
            // apart from, say, ECONNREFUSED, which gives "unreachable".
            return code === "ENOTFOUND" ? "name unknown" : "unreachable";
        case "agent":
            return "agent missing";
        default:
            // A connection that breaks off early may come without one of the levels above. For
            // example, "read ECONNRESET" gives "unreachable"; other texts give "unclear".
            return /before handshake|ECONNRESET/.test(message) ? "unreachable" : "unclear";
    }
}

/**
 * An error that already has a fault passes through unchanged, so mapping twice does no harm and
 * keeps the first circumstances. For others, `about` is spread last: a `detail` from the caller
 * replaces the library's message, which remains available in `cause`.
 */
export function mapSshClientError(error: SshClientError, about: Circumstances): SshTunnelError {
    return isSshTunnelError(error) ? error : new SshTunnelError(faultOf(error), { detail: error.message, ...about }, { cause: error });
}
