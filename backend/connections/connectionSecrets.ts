import { tunnelServerName, tunnelServers, type ConnectionSecrets, type SavedConnection, type SshTunnel } from "./savedConnection.ts";
import type { SecretChange } from "./secretStore.ts";

export function readSecrets(text: string | undefined): ConnectionSecrets {
    try {
        return text ? (JSON.parse(text) as ConnectionSecrets) : {};
    } catch {
        return {};
    }
}

/** What a connection says that it has, by a name for each secret. */
function secretNames({ hasPassword, hasAssistantPassword, tunnel }: SavedConnection): string[] {
    const servers = tunnelServers(tunnel).filter(({ hasSecret }) => hasSecret);
    return [
        ...(hasPassword ? ["password"] : []),
        ...(hasAssistantPassword ? ["assistantPassword"] : []),
        ...servers.map((server) => `tunnel ${tunnelServerName(server)}`),
    ];
}

/** Whether the keyring has to be asked, which may have its owner unlock it. */
export const hasSecrets = (connection: SavedConnection): boolean => secretNames(connection).length > 0;

const has = (given: string | undefined, had: boolean | undefined): true | undefined =>
    (given === undefined ? had : given !== "") ? true : undefined;

/**
 * Says in the connection which secrets it has, so that a missing one is noticed. One that wasn't given stays, also when only `before` has it,
 * the connection as it is saved; an empty one is forgotten.
 */
export function markSecrets(connection: SavedConnection, before: SavedConnection | undefined, given: ConnectionSecrets): SavedConnection {
    const serversBefore = tunnelServers(before?.tunnel);
    const markServer = (server: SshTunnel): SshTunnel => {
        const name = tunnelServerName(server);
        const saved = serversBefore.find((other) => tunnelServerName(other) === name);
        return {
            ...server,
            hasSecret: has(given.tunnel?.[name], server.hasSecret || saved?.hasSecret),
            through: server.through && markServer(server.through),
        };
    };
    return {
        ...connection,
        hasPassword: has(given.password, connection.hasPassword || before?.hasPassword),
        hasAssistantPassword: has(given.assistantPassword, connection.hasAssistantPassword || before?.hasAssistantPassword),
        tunnel: connection.tunnel && markServer(connection.tunnel),
    };
}

/** Given secrets go before kept ones; only those count that the connection says it has. */
export function joinSecrets(connection: SavedConnection, kept: ConnectionSecrets, given: ConnectionSecrets): ConnectionSecrets {
    const password = connection.hasPassword && (given.password ?? kept.password);
    const assistantPassword = connection.hasAssistantPassword && (given.assistantPassword ?? kept.assistantPassword);
    const servers = tunnelServers(connection.tunnel).flatMap((server) => {
        const name = tunnelServerName(server);
        const secret = server.hasSecret && (given.tunnel?.[name] ?? kept.tunnel?.[name]);
        return secret ? [[name, secret] as const] : [];
    });
    return {
        ...(password ? { password } : {}),
        ...(assistantPassword ? { assistantPassword } : {}),
        ...(servers.length > 0 ? { tunnel: Object.fromEntries(servers) } : {}),
    };
}

/** What the keyring has to change; nothing when it needn't be asked. `now` has been marked. */
export function secretChange(
    before: SavedConnection | undefined,
    now: SavedConnection,
    given: ConnectionSecrets,
): SecretChange | undefined {
    const names = secretNames(now);
    const namesBefore = before ? secretNames(before) : [];
    const { password, assistantPassword, tunnel = {} } = given;
    const typed: Record<string, string | undefined> = { password, assistantPassword };
    for (const [server, secret] of Object.entries(tunnel)) {
        typed[`tunnel ${server}`] = secret;
    }
    const fresh = names.filter((name) => typed[name]);
    if (fresh.length === 0 && names.join("\n") === namesBefore.join("\n")) {
        return undefined;
    }
    return {
        name: now.id,
        isWhole: fresh.length === names.length,
        change(text) {
            const joined = joinSecrets(now, readSecrets(text), given);
            return Object.keys(joined).length > 0 ? JSON.stringify(joined) : undefined;
        },
    };
}
