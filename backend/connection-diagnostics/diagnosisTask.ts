// Tests a connection step by step, in a separate process that can be killed at any time.
import { lookup } from "node:dns/promises";
import type { Duplex } from "node:stream";
import type { Target } from "../connections/savedConnection.ts";
import { ConnectError, connectErrorIn } from "../network/connectError.ts";
import { addressOf } from "../network/openServer.ts";
import { openStream } from "../network/openStream.ts";
import { isReachedDirectly, isThisComputer } from "../network/proxy.ts";
import { tlsOptions } from "../network/tlsOptions.ts";
import { job } from "../processes/job.ts";
import { openEngineSession } from "../sessions/openEngineSession.ts";
import { isSshTunnelError } from "../sshTunnelErrors.ts";
import type { ConnectionProblem, ConnectionStep, Diagnosis, Remedy, StepReport } from "./connectionDiagnosticsServiceTypes.ts";
import { isWrongPassword, refusalOf, withEncryption } from "../connections/refusals.ts";
import { certificateProblem, handshakeError, readServerCertificate } from "./serverCertificate.ts";
import { RefusedBeforeTls, startTls } from "./startTls.ts";

/** Ends a test with a problem. */
class Problem extends Error {
    /**
     * Kept whole so that problemOf can return it unchanged, remedies included.
     */
    readonly problem: ConnectionProblem;
    constructor(problem: ConnectionProblem) {
        super(problem.what);
        this.problem = problem;
    }
}

type Tell = (step: ConnectionStep, state: StepReport["state"], text?: string) => void;

/**
 * Shows at least 1 ms, so a connection that took 0.3 ms doesn't read as "0 ms".
 */
const since = (start: number): string => `${Math.max(1, Math.round(performance.now() - start))} ms`;

/**
 * Lists the steps that apply to this target, in order. A tunnel behind a proxy gives proxy,
 * tunnel, port, tls, sign-in, database; a host that is a socket path starts at port. "name" is
 * listed only for a direct connection to a host that isn't a path.
 */
function stepsOf({ connection: { engine, host = "", tunnel }, proxy }: Target): ConnectionStep[] {
    if (engine === "sqlite") {
        return ["database"];
    }
    // What counts is the first machine to be reached: the SSH server if there is a tunnel,
    // otherwise the database host.
    const isByProxy = proxy && !isReachedDirectly(tunnel?.host ?? host, proxy);
    const way: ConnectionStep[] = [...(isByProxy ? ["proxy" as const] : []), ...(tunnel ? ["tunnel" as const] : [])];
    return [...(way.length > 0 || host.startsWith("/") ? way : ["name" as const]), "port", "tls", "sign-in", "database"];
}

/**
 * Opens the stream to the database server. openStream passes proxy, tunnel and port in a single
 * call, so only the first step is shown as running and those in between are reported together once
 * it succeeds.
 */
async function openWay(target: Target, steps: ConnectionStep[], tell: Tell): Promise<Duplex> {
    tell(steps[0]!, "running");
    const { host, port } = await addressOf(target);
    if (steps[0] === "name") {
        // This lookup only serves the display. If it fails, the error is dropped and "name" stays
        // running, and openStream below has to produce the error that the user sees.
        const { address } = await lookup(host).catch(() => ({ address: undefined }));
        if (address) {
            tell("name", "done", address);
            tell("port", "running");
        }
    }
    // Starts after the lookup, so the time shown leaves it out, but includes any proxy and tunnel.
    const start = performance.now();
    const stream = await openStream(host, port, target);
    for (const step of steps.slice(0, steps.indexOf("port")).filter((step) => step !== "name")) {
        tell(step, "done");
    }
    tell("port", "done", host.startsWith("/") ? host : `${port} answered after ${since(start)}`);
    return stream;
}

/**
 * Uses up the stream in every case: it exists to look at TLS, and signIn opens a connection of its
 * own.
 */
async function checkTls(target: Target, stream: Duplex, tell: Tell): Promise<void> {
    const { connection } = target;
    const trust = tlsOptions(connection);
    if (!trust || connection.engine === "sqlite") {
        stream.destroy();
        const { tunnel, host = "" } = connection;
        // The tunnel comes first, because the host is then seen from the SSH server and says
        // nothing about this computer.
        const why = tunnel
            ? "the tunnel encrypts everything up to the SSH server"
            : isThisComputer(host)
              ? "nothing leaves this computer"
              : "others on the network can read everything";
        tell("tls", "done", `Off: ${why}`);
        return;
    }
    tell("tls", "running");
    let certificate;
    try {
        const ready = await startTls[connection.engine](stream);
        if (!ready) {
            throw new Problem({
                step: "tls",
                what: "The server does not offer encryption.",
                advice: "Its administrator can turn on TLS. Without it, others on the network can read the password and all data.",
                remedies: [{ label: "Connect without encryption", change: { tls: "off" } }],
            });
        }
        certificate = await readServerCertificate(ready, trust);
    } catch (error) {
        // The problem thrown above and a server's early refusal pass unchanged. Otherwise a
        // network error is preferred, also one that is stored only on the stream, because the TLS
        // side may merely notice that the connection closed. What remains is blamed on the
        // handshake.
        throw error instanceof Problem || error instanceof RefusedBeforeTls
            ? error
            : (connectErrorIn(error) ?? connectErrorIn(stream.errored) ?? handshakeError(error as Error));
    } finally {
        stream.destroy();
    }
    // The certificate was read without enforcing trust, so that a bad one can be described. The
    // verdict falls here, and is skipped if the connection only wants encryption.
    const problem = trust.rejectUnauthorized ? certificateProblem(certificate, connection) : undefined;
    if (problem) {
        throw new Problem(problem);
    }
    const about = trust.rejectUnauthorized ? `certificate for ${certificate.names[0] ?? "no name"}` : "server not verified";
    // Turns "TLSv1.3" into "TLS 1.3".
    tell("tls", "done", `${certificate.protocol.replace("v", " ")}, ${about}`);
}

async function signIn(target: Target, tell: Tell): Promise<string> {
    const { engine, user, database, file } = target.connection;
    const isFile = engine === "sqlite";
    tell(isFile ? "database" : "sign-in", "running");
    const start = performance.now();
    // If the server refuses the database, this throws before "sign-in" is reported as done;
    // diagnose then fills that in.
    const session = await openEngineSession(target, () => {});
    if (!isFile) {
        tell("sign-in", "done", `${user ? `${user}, ` : ""}${since(start)}`);
    }
    // Prefers the database that the session is really in, and falls back to the one entered.
    tell("database", "done", isFile ? file : (session.database() ?? database));
    const { server } = session;
    await session.close();
    return server;
}

/**
 * A key can be approved only if the host is unknown and its fingerprint was obtained; other errors
 * get no button.
 */
function remediesOf(error: ConnectError): Remedy[] {
    const isUnknownHost = isSshTunnelError(error) && error.fault === "host unknown" && error.about.fingerprint;
    return isUnknownHost ? [{ label: "Trust this key and test again", trustedHostKey: error.about.fingerprint }] : [];
}

/**
 * Goes from the most specific explanation to the least: a finished problem, a network error
 * anywhere in the error, a refusal that is recognised by its code or words, and finally the bare
 * message.
 */
function problemOf(error: unknown, { connection: { engine, tls } }: Target): ConnectionProblem {
    if (error instanceof Problem) {
        return error.problem;
    }
    const known = connectErrorIn(error);
    if (known) {
        const { step, what, advice, cause } = known;
        const detail = isSshTunnelError(known) ? known.about.detail : (cause as Error | undefined)?.message;
        return { step, what, advice, detail, remedies: remediesOf(known) };
    }
    const { message, code = "" } = error as NodeJS.ErrnoException;
    const refusal = refusalOf(engine, `${code} ${message}`);
    const detail = `${code ? `${code}: ` : ""}${message}`;
    if (refusal) {
        const { step, what, advice, remedies = [] } = refusal;
        // MySQL reports the same error if the user is required to use encryption.
        return engine === "mysql" && tls === "off" && isWrongPassword(engine, detail)
            ? {
                  step,
                  what,
                  advice: "Type both again. The server may also want encryption for this user.",
                  detail,
                  remedies: [withEncryption],
              }
            : { step, what, advice, detail, remedies };
    }
    return engine === "sqlite"
        ? { step: "database", what: message, advice: "Choose the file of a SQLite database.", remedies: [] }
        : {
              step: "sign-in",
              what: "The server did not open a session.",
              advice: "See its own message for the reason.",
              detail,
              remedies: [],
          };
}

/**
 * Returns a failure as a problem instead of throwing it, after correcting the reported steps to
 * match.
 */
export async function diagnose(target: Target, report: (report: StepReport) => void): Promise<Diagnosis> {
    const steps = stepsOf(target);
    // Remembers the last state of each step, so that the corrections after a failure skip steps
    // that already have the right one.
    const told = new Map<ConnectionStep, StepReport["state"]>();
    const tell: Tell = (step, state, text) => {
        told.set(step, state);
        report({ step, state, text });
    };
    steps.forEach((step) => tell(step, "open"));
    try {
        if (target.connection.engine !== "sqlite") {
            await checkTls(target, await openWay(target, steps, tell), tell);
        }
        return { server: await signIn(target, tell) };
    } catch (error) {
        const problem = problemOf(error, target);
        // For a direct connection with an unknown database this is 4, and "sign-in", still
        // running, becomes done. If the step isn't in the list it is -1: nothing is marked done,
        // and the listed steps go back to open.
        const failed = steps.indexOf(problem.step);
        steps.slice(0, Math.max(0, failed)).forEach((step) => told.get(step) === "done" || tell(step, "done"));
        tell(problem.step, "failed", problem.what);
        // The system's ssh only reports its failure when something is sent.
        steps.slice(failed + 1).forEach((step) => told.get(step) === "open" || tell(step, "open"));
        return { problem };
    }
}

/**
 * Reports are sent without waiting, so a slow receiver doesn't delay the test or lengthen the
 * measured times.
 */
export default job((target: Target, send: (report: StepReport) => Promise<void>) => diagnose(target, (step) => void send(step)));
