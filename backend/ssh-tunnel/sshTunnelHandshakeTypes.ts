/** The state of a server's key in the lists of known hosts. "certificate" is an unknown key of a host that should present a certificate. */
export type HostKeyState = "known" | "unknown" | "changed" | "revoked" | "certificate";

export interface HostKey {
    state: HostKeyState;
    /** In ssh's format: "SHA256:" and 43 characters. */
    fingerprint: string;
}

/** Opens streams to addresses as the SSH server sees them. */
export interface SshTunnelEnd {
    open(host: string, port: number): Promise<import("node:stream").Duplex>;
    end(): void;
}
