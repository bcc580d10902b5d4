import type { ReactNode } from "react";
import { readServer } from "../../backend/connections/readAddress.ts";
import { tunnelServerName, type ConnectionSecrets, type SshTunnel } from "../../backend/connections/savedConnection.ts";
import { ChoiceRow, FileRow, SecretRow, TextRow } from "../pieces/formRows.tsx";
import { onWindows } from "../workspace/keys.ts";

interface Props {
    tunnel: SshTunnel | undefined;
    onTunnel: (tunnel: SshTunnel | undefined) => void;
    secrets: ConnectionSecrets;
    onSecrets: (secrets: ConnectionSecrets) => void;
    whyNoKeyring?: string;
    /** Whether this server only leads to another SSH server. */
    isOnTheWay?: boolean;
}

const signs = {
    none: "None",
    key: "SSH with a key",
    password: "SSH with a password",
    agent: "SSH with the keys of my agent",
    system: "SSH using my own configuration",
} as const satisfies Record<SshTunnel["sign"] | "none", string>;

const serverText = ({ host, port }: SshTunnel): string => (port ? `${host}:${port}` : host);

export function TunnelRows({ tunnel, onTunnel, secrets, onSecrets, whyNoKeyring, isOnTheWay }: Props): ReactNode {
    const choose = (sign: keyof typeof signs): void => {
        const { through, ...last } = tunnel ?? { host: "" };
        // The system's own ssh gets jump hosts from its configuration.
        onTunnel(sign === "none" ? undefined : { ...last, sign, ...(sign === "system" ? {} : { through }) });
    };
    const name = tunnel && tunnelServerName(tunnel);
    const change = (changes: Partial<SshTunnel>): void => {
        const changed = { ...tunnel!, ...changes };
        const newName = tunnelServerName(changed);
        // Keeps the secret for this server while the user is still typing its name.
        if (newName !== name && secrets.tunnel?.[name!] !== undefined) {
            const { [name!]: secret, ...others } = secrets.tunnel;
            onSecrets({ ...secrets, tunnel: { ...others, [newName]: secret! } });
        }
        onTunnel(changed);
    };
    const setSecret = (value: string | undefined): void => {
        const { [name!]: _, ...others } = secrets.tunnel ?? {};
        onSecrets({ ...secrets, tunnel: value === undefined ? others : { ...others, [name!]: value } });
    };
    return (
        <>
            <ChoiceRow label={isOnTheWay ? "First through" : "Tunnel"} choices={signs} value={tunnel?.sign ?? "none"} onValue={choose} />
            {tunnel && (
                <>
                    <TextRow
                        label="SSH server"
                        value={serverText(tunnel)}
                        hint={tunnel.sign === "system" ? "As you would type it after ssh" : undefined}
                        onValue={(typed) => change({ port: undefined, ...readServer(typed, "pgsql") })}
                    />
                    <TextRow
                        label="SSH user"
                        value={tunnel.user}
                        placeholder="Your user name on this computer"
                        onValue={(user) => change({ user: user || undefined })}
                    />
                    {tunnel.sign === "key" && (
                        <FileRow
                            label="Key file"
                            title="Choose the private key"
                            value={tunnel.keyFile}
                            placeholder="The usual ones in ~/.ssh"
                            onValue={(keyFile) => change({ keyFile: keyFile || undefined })}
                        />
                    )}
                    {/* On Windows, the system's ssh doesn't accept a password from another program. */}
                    {tunnel.sign !== "agent" && !(tunnel.sign === "system" && onWindows) && (
                        <SecretRow
                            label={tunnel.sign === "key" ? "Passphrase" : "SSH password"}
                            typed={secrets.tunnel?.[name!]}
                            isKept={tunnel.hasSecret}
                            onValue={setSecret}
                            whyNoKeyring={whyNoKeyring}
                        />
                    )}
                    {tunnel.sign !== "system" && (
                        <TunnelRows
                            tunnel={tunnel.through}
                            onTunnel={(through) => change({ through })}
                            secrets={secrets}
                            onSecrets={onSecrets}
                            whyNoKeyring={whyNoKeyring}
                            isOnTheWay
                        />
                    )}
                </>
            )}
        </>
    );
}
