import { tunnelServerName, tunnelServers, type ConnectionSecrets, type SavedConnection, type SshTunnel } from "./savedConnection.ts";
import type { SecretChange } from "./secretStore.ts";

export function readSecrets(text: string | undefined): ConnectionSecrets {
    try {
        return text ? (JSON.parse(text) as ConnectionSecrets) : {};
    } catch {
        return {};
    }
}

/** Returns the names of the secrets that a connection is marked as having. */
function secretNames({ hasPassword, hasAssistantPassword, tunnel }: SavedConnection): string[] {
    const servers = tunnelServers(tunnel).filter(({ hasSecret }) => hasSecret);
    return [
        ...(hasPassword ? ["password"] : []),
        ...(hasAssistantPassword ? ["assistantPassword"] : []),
        ...servers.map((server) => `tunnel ${tunnelServerName(server)}`),
    ];
}

/** Whether the connection has secrets in the keyring. Reading them may ask the user to unlock it. */
export const hasSecrets = (connection: SavedConnection): boolean => secretNames(connection).length > 0;

const has = (given: string | undefined, had: boolean | undefined): true | undefined =>
    (given === undefined ? had : given !== "") ? true : undefined;

/**
 * Marks which secrets the connection has, so that a missing one is noticed. `before` is the saved connection: its secrets stay unless new
 * ones are given. An empty string removes a secret.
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

/** Combines new secrets with those from the keyring. Only those that the connection is marked as having are used. */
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

const isElsewhere = (one: SavedConnection, other: SavedConnection): boolean =>
    one.engine !== other.engine || one.host !== other.host || one.port !== other.port || one.user !== other.user;

/** Returns the change to the keyring, or undefined if it doesn't have to be opened. `now` must be marked already. */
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
        isForeign: before && isElsewhere(before, now),
        change(text) {
            const joined = joinSecrets(now, readSecrets(text), given);
            return Object.keys(joined).length > 0 ? JSON.stringify(joined) : undefined;
        },
    };
}
