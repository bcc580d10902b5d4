import { readFileSync } from "node:fs";
import { isIP } from "node:net";
import { env } from "node:process";
import { checkServerIdentity, rootCertificates, type ConnectionOptions } from "node:tls";
import * as tls from "node:tls";
import type { SavedConnection } from "../connections/savedConnection.ts";
import { hostOf } from "./openServer.ts";

/** Where the usual systems without a store of their own keep the certificates that they trust. */
const systemFiles = [
    "/etc/ssl/certs/ca-certificates.crt",
    "/etc/pki/tls/certs/ca-bundle.crt",
    "/etc/ssl/ca-bundle.pem",
    "/etc/ssl/cert.pem",
];

/** Node brings a list of its own, in which a company's authorities are missing. */
function readSystemAuthorities(): string[] {
    // Node has this from version 22.15 on.
    const { getCACertificates } = tls as { getCACertificates?: (kind: string) => string[] };
    if (getCACertificates) {
        return [...new Set([...rootCertificates, ...getCACertificates("system"), ...getCACertificates("extra")])];
    }
    const files = [env.NODE_EXTRA_CA_CERTS, env.SSL_CERT_FILE ?? systemFiles].flat();
    const texts = files.flatMap((file) => {
        try {
            return file ? [readFileSync(file, "utf8")] : [];
        } catch {
            return [];
        }
    });
    return [...rootCertificates, ...texts];
}

let systemAuthorities: string[] | undefined;

const isCertificate = (text: string): boolean => text.includes("-----BEGIN CERTIFICATE-----");

/** The name that the server's certificate must have. */
export const certificateName = (connection: SavedConnection): string => connection.serverName || hostOf(connection).host;

export interface ServerTrust extends ConnectionOptions {
    ca: string[];
    rejectUnauthorized: boolean;
    /** For drivers that check a name of their own: this is the one to check. An address can't be sent to the server as its name. */
    servername: string;
}

/** How the connection's server proves who it is, in Node's own words; nothing when the connection goes without TLS. */
export function tlsOptions(connection: SavedConnection): ServerTrust | undefined {
    const { tls: mode = "verify", authorities } = connection;
    // A local socket needs no proof.
    if (mode === "off" || connection.host?.startsWith("/")) {
        return undefined;
    }
    const expected = certificateName(connection);
    return {
        ca: authorities
            ? [isCertificate(authorities) ? authorities : readFileSync(authorities, "utf8")]
            : (systemAuthorities ??= readSystemAuthorities()),
        rejectUnauthorized: mode === "verify",
        servername: isIP(expected) ? "" : expected,
        // Drivers give the name that they connected to, which may be a tunnel's.
        checkServerIdentity: (_host, certificate) => checkServerIdentity(expected, certificate),
    };
}
