import type { X509Certificate } from "node:crypto";
import type { Duplex } from "node:stream";
import { connect, type PeerCertificate, type TLSSocket } from "node:tls";
import type { SavedConnection } from "../connections/savedConnection.ts";
import { ConnectError } from "../network/connectError.ts";
import { certificateName, type ServerTrust } from "../network/tlsOptions.ts";
import type { ConnectionProblem, Remedy } from "./connectionDiagnosticsServiceTypes.ts";

const handshakeTimeout = 15_000;

export interface ServerCertificate {
    /** "TLSv1.3". */
    protocol: string;
    /** Whom it is for. */
    names: string[];
    /** Why it isn't trusted, by OpenSSL's or Node's code. */
    fault?: string;
    /** Whether it is for the name that the connection expects. */
    isForName: boolean;
    validFrom: Date;
    validTo: Date;
    /** As administrators write it: "AB:CD:…". */
    fingerprint: string;
    /** The certificate that all others of the server come from, when the server sent it: whoever trusts it trusts the server. */
    root?: string;
}

/** The last certificate that the server sent, if it needs no other one to prove it. */
function rootOf(certificate: X509Certificate): string | undefined {
    let last = certificate;
    // A chain that leads back into itself ends here, too.
    for (let length = 0; length < 20 && last.issuerCertificate && last.issuerCertificate.fingerprint256 !== last.fingerprint256; length++) {
        last = last.issuerCertificate;
    }
    return last.checkIssued(last) ? last.toString() : undefined;
}

function describe(socket: TLSSocket, trust: ServerTrust): ServerCertificate {
    const certificate = socket.getPeerX509Certificate();
    const peer = socket.getPeerCertificate() as PeerCertificate;
    if (!certificate) {
        throw new Error("it has no certificate");
    }
    const alternatives = (certificate.subjectAltName ?? "")
        .split(", ")
        .flatMap((name) => /^(?:DNS|IP Address):(.+)$/.exec(name)?.[1] ?? []);
    return {
        protocol: socket.getProtocol() ?? "TLS",
        names: alternatives.length > 0 ? alternatives : [peer.subject.CN].flat().flatMap((name) => name ?? []),
        fault: socket.authorized
            ? undefined
            : ((socket.authorizationError as unknown as NodeJS.ErrnoException).code ?? String(socket.authorizationError)),
        isForName: trust.checkServerIdentity!("", peer) === undefined,
        validFrom: new Date(certificate.validFrom),
        validTo: new Date(certificate.validTo),
        fingerprint: certificate.fingerprint256,
        root: rootOf(certificate),
    };
}

/** Begins TLS on the stream, whoever answers, and reads who that is. The stream is of no more use then. */
export function readServerCertificate(stream: Duplex, trust: ServerTrust): Promise<ServerCertificate> {
    return new Promise((resolve, reject) => {
        const { servername, ca } = trust;
        const socket = connect({ ...trust, socket: stream, ca, rejectUnauthorized: false, servername: servername || undefined });
        const timer = setTimeout(
            () => socket.destroy(new Error(`it did not answer within ${handshakeTimeout / 1000} s`)),
            handshakeTimeout,
        );
        socket.on("secureConnect", () => {
            try {
                resolve(describe(socket, trust));
            } catch (error) {
                reject(error as Error);
            }
            socket.destroy();
        });
        socket.on("error", reject);
        socket.on("close", () => {
            clearTimeout(timer);
            reject(new Error("it closed the connection"));
        });
    });
}

/** One of the certificate's names that can be given to the server as its own. */
const usableName = ({ names }: ServerCertificate): string | undefined =>
    names.find((name) => !name.includes("*")) ?? names[0]?.replace("*", "server");

const day = (date: Date): string => date.toISOString().slice(0, 10);

/** What is wrong with a certificate, and what the user may do about it; nothing when the server has proved who it is. */
export function certificateProblem(certificate: ServerCertificate, connection: SavedConnection): ConnectionProblem | undefined {
    const { fault, names, isForName, fingerprint, root } = certificate;
    const name = usableName(certificate);
    const encryptOnly: Remedy = { label: "Encrypt without checking who answers", change: { tls: "encrypt" } };
    const problem = (what: string, advice: string, ...remedies: Remedy[]): ConnectionProblem => ({
        step: "tls",
        what,
        advice,
        detail: `${fault}\nSHA-256 ${fingerprint}`,
        remedies: [...remedies, encryptOnly],
    });
    if (!fault) {
        return undefined;
    }
    if (fault === "ERR_TLS_CERT_ALTNAME_INVALID") {
        const given = certificateName(connection);
        return problem(
            "The server's certificate is for another name.",
            `It is for ${names.join(", ") || "no name at all"}; you gave ${given}.`,
            ...(name ? [{ label: "Use this name and test again", change: { serverName: name } }] : []),
        );
    }
    if (fault === "CERT_HAS_EXPIRED") {
        return problem(
            `The server's certificate expired on ${day(certificate.validTo)}.`,
            "Its administrator has to renew it. Until then nobody can tell whether this is the right server.",
        );
    }
    if (fault === "CERT_NOT_YET_VALID") {
        return problem(
            `The server's certificate isn't valid until ${day(certificate.validFrom)}.`,
            "Check that this computer's clock is right.",
        );
    }
    const what =
        fault === "DEPTH_ZERO_SELF_SIGNED_CERT"
            ? "The server has signed its certificate itself."
            : "This computer doesn't trust whoever signed the server's certificate.";
    return root
        ? problem(
              what,
              "So it doesn't prove whose server this is. Compare its fingerprint with the one that the administrator gives, then trust it.",
              {
                  label: "Trust this certificate and test again",
                  change: { authorities: root, ...(!isForName && name ? { serverName: name } : {}) },
              },
          )
        : problem(what, "Ask the server's administrator for the authority's certificate and choose its file under Encryption.");
}

/** When the handshake itself fails. */
export function handshakeError(error: NodeJS.ErrnoException): ConnectError {
    const isOld = /unsupported protocol|version|no protocols/i.test(error.message);
    return new ConnectError(
        "tls",
        isOld ? "The server only speaks an old form of TLS that is no longer safe." : "The server didn't switch to TLS.",
        isOld ? "Its administrator can switch TLS 1.2 on." : "Check whether this port is the one for encrypted connections.",
        { cause: error },
    );
}
