import { execFileSync } from "node:child_process";
import { chmodSync } from "node:fs";
import { join } from "node:path";

/** The name in the test servers' certificates, beside the address 127.0.0.1. */
export const certifiedName = "db.example.test";

/** Makes a certificate that is its own authority, and its key, in the folder. */
export function makeCertificate(folder: string): { certificate: string; key: string } {
    const [certificate, key] = [join(folder, "certificate.pem"), join(folder, "key.pem")];
    const names = `subjectAltName=DNS:${certifiedName},IP:127.0.0.1`;
    const request = ["req", "-x509", "-newkey", "rsa:2048", "-nodes", "-days", "2", "-subj", `/CN=${certifiedName}`, "-addext", names];
    execFileSync("openssl", [...request, "-keyout", key, "-out", certificate], { stdio: "ignore" });
    chmodSync(key, 0o600);
    return { certificate, key };
}
