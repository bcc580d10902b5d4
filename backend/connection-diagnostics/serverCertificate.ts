import type { X509Certificate } from "node:crypto";
import type { Duplex } from "node:stream";
import { connect, type PeerCertificate, type TLSSocket } from "node:tls";
import type { SavedConnection } from "../connections/savedConnection.ts";
import { ConnectError } from "../network/connectError.ts";
import { certificateName, type ServerTrust } from "../network/tlsOptions.ts";
import type { ConnectionProblem, Remedy } from "./connectionDiagnosticsServiceTypes.ts";

const handshakeTimeout = 15_000;

export interface ServerCertificate {
    /** Such as "TLSv1.3". */
    protocol: string;
    /** The host names and addresses that the certificate is for. */
    names: string[];
    /** Why the certificate isn't trusted, as a code of OpenSSL or Node. */
    fault?: string;
    /** Whether the certificate is for the name that the connection expects. */
    isForName: boolean;
    validFrom: Date;
    validTo: Date;
    /** In the usual notation, "AB:CD:…". */
    fingerprint: string;
    /** The root certificate, if the server sent it. Trusting it means trusting the server. */
    root?: string;
}

/** Returns the last certificate that the server sent, if it is self-signed. */
function rootOf(certificate: X509Certificate): string | undefined {
    let last = certificate;
    // The limit also stops a chain that loops.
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

/** Starts TLS on the stream without checking the server, and reads its certificate. The stream can't be used afterwards. */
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

/** Returns a name from the certificate that the connection can use as the server's name. */
const usableName = ({ names }: ServerCertificate): string | undefined =>
    names.find((name) => !name.includes("*")) ?? names[0]?.replace("*", "server");

const day = (date: Date): string => date.toISOString().slice(0, 10);

/** Describes what is wrong with a certificate and how the user can fix it. Returns undefined if the certificate is valid. */
export function certificateProblem(certificate: ServerCertificate, connection: SavedConnection): ConnectionProblem | undefined {
    const { fault, names, isForName, fingerprint, root } = certificate;
    const name = usableName(certificate);
    const encryptOnly: Remedy = { label: "Encrypt without verifying the server", change: { tls: "encrypt" } };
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
            `It is for ${names.join(", ") || "no name at all"}; you entered ${given}.`,
            ...(name ? [{ label: "Use this name and test again", change: { serverName: name } }] : []),
        );
    }
    if (fault === "CERT_HAS_EXPIRED") {
        return problem(
            `The server's certificate expired on ${day(certificate.validTo)}.`,
            "Its administrator has to renew it. Until then, Pelquin can't check whether this is the right server.",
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
            ? "The server's certificate is self-signed."
            : "This computer doesn't trust the authority that signed the server's certificate.";
    return root
        ? problem(
              what,
              "So it doesn't prove the server's identity. Ask the administrator for its fingerprint, and only trust the certificate if it is the same.",
              {
                  label: "Trust this certificate and test again",
                  change: { authorities: root, ...(!isForName && name ? { serverName: name } : {}) },
              },
          )
        : problem(what, "Ask the server's administrator for the authority's certificate and choose its file under Encryption.");
}

/** Describes a failure of the handshake itself. */
export function handshakeError(error: NodeJS.ErrnoException): ConnectError {
    const isOld = /unsupported protocol|version|no protocols/i.test(error.message);
    return new ConnectError(
        "tls",
        isOld ? "The server only supports an old version of TLS that is no longer safe." : "The server didn't switch to TLS.",
        isOld ? "Its administrator can turn on TLS 1.2." : "Check whether this port is the one for encrypted connections.",
        { cause: error },
    );
}
