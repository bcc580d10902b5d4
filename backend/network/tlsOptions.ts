import { readFileSync } from "node:fs";
import { isIP } from "node:net";
import { env } from "node:process";
import { checkServerIdentity, rootCertificates, type ConnectionOptions } from "node:tls";
import * as tls from "node:tls";
import type { SavedConnection } from "../connections/savedConnection.ts";
import { hostOf } from "./openServer.ts";

/** The trusted certificates of common systems without a certificate store. */
const systemFiles = [
    "/etc/ssl/certs/ca-certificates.crt",
    "/etc/pki/tls/certs/ca-bundle.crt",
    "/etc/ssl/ca-bundle.pem",
    "/etc/ssl/cert.pem",
];

/** Node has its own list of authorities, which doesn't contain those of a company. */
function readSystemAuthorities(): string[] {
    // Available since Node 22.15.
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

/** Returns the name that the server's certificate must contain. */
export const certificateName = (connection: SavedConnection): string => connection.serverName || hostOf(connection).host;

export interface ServerTrust extends ConnectionOptions {
    ca: string[];
    rejectUnauthorized: boolean;
    /** The name to check, for drivers that do so themselves. Empty for an IP address, which can't be sent as a server name. */
    servername: string;
}

/** Returns Node's TLS options for the connection, or undefined if it doesn't use TLS. */
export function tlsOptions(connection: SavedConnection): ServerTrust | undefined {
    const { tls: mode = "verify", authorities } = connection;
    // A local socket doesn't need a certificate.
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
        // Ignores the name from the driver, which may be that of a tunnel.
        checkServerIdentity: (_host, certificate) => checkServerIdentity(expected, certificate),
    };
}
