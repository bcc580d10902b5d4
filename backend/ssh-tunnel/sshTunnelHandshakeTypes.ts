/**
 * What the lists of known hosts say of the key that a server shows. "certificate" is an unknown key of a host that should
 * prove itself by a certificate.
 */
export type HostKeyState = "known" | "unknown" | "changed" | "revoked" | "certificate";

export interface HostKey {
    state: HostKeyState;
    /** As ssh writes it: "SHA256:" and 43 characters. */
    fingerprint: string;
}

/** Gives a stream to a port as an SSH server sees it. */
export interface SshTunnelEnd {
    open(host: string, port: number): Promise<import("node:stream").Duplex>;
    end(): void;
}
