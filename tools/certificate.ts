import { execFileSync } from "node:child_process";
import { chmodSync } from "node:fs";
import { join } from "node:path";
import { hasProgram } from "./setup.mjs";

/** CI always needs it. Elsewhere, tests that need it are skipped if it is missing. */
export const hasOpenssl = Boolean(process.env.CI) || hasProgram("openssl");

/** The name in the test servers' certificates, besides the address 127.0.0.1. */
export const certifiedName = "db.example.test";

/** Creates a self-signed certificate and its key in the folder. It is also valid for the address 127.0.0.1. */
export function makeCertificate(folder: string, names: readonly string[] = [certifiedName]): { certificate: string; key: string } {
    const [certificate, key] = [join(folder, "certificate.pem"), join(folder, "key.pem")];
    const hosts = `subjectAltName=${names.map((name) => `DNS:${name}`).join(",")},IP:127.0.0.1`;
    const request = ["req", "-x509", "-newkey", "rsa:2048", "-nodes", "-days", "2", "-subj", `/CN=${names[0]}`, "-addext", hosts];
    execFileSync("openssl", [...request, "-keyout", key, "-out", certificate], { stdio: "ignore" });
    chmodSync(key, 0o600);
    return { certificate, key };
}
