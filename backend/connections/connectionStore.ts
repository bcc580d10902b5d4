import { setTimeout as wait } from "node:timers/promises";
import type { Failure } from "../../desktop/requests.ts";
import { isWrongPassword } from "./refusals.ts";
import { createConnectionFile, hasId } from "./connectionFile.ts";
import type { ConnectionsState, SecretQuestion } from "./requests.ts";
import {
    tunnelServerName,
    tunnelServers,
    type AssistantAccess,
    type ConnectionSecrets,
    type SavedConnection,
    type SshTunnel,
    type Target,
} from "./savedConnection.ts";
import type { KeptSecret } from "./keyringTask.ts";
import { createRecentNos } from "./recentNos.ts";
import type { SecretStore } from "./secretStore.ts";

export interface GivenConnection {
    connection: SavedConnection;
    secrets: ConnectionSecrets;
}

export interface ConnectionStore {
    /** Whether a connection has ever been saved here. */
    isUntouched(): Promise<boolean>;
    state(): Promise<ConnectionsState>;
    /** Calls back after each change, until the returned function is called. */
    onChange(listener: () => void): () => void;
    save(connection: SavedConnection, given: ConnectionSecrets): Promise<void>;
    /** All of them or, when the file can't be written, none. */
    saveAll(given: readonly GivenConnection[]): Promise<void>;
    /** Leaves all else, its secrets too, as it is. */
    setAssistant(id: string, access: AssistantAccess | null): Promise<void>;
    remove(id: string): Promise<void>;
    answer(id: string, secrets: ConnectionSecrets | null): Promise<void>;
    /** What a session needs to reach the connection's server. It waits while the user is asked for a password. */
    target(id: string): Promise<Target>;
    /** To be told when a session was refused: where the password was wrong, the user is asked for it before the next try. */
    refused(id: string, refusal: Pick<Failure, "message" | "code">): Promise<void>;
    /** What `target` gives, for a connection that isn't saved, or not as it is now. Nobody is asked. */
    targetOf(connection: SavedConnection, given: ConnectionSecrets): Promise<Target>;
    /** Those that the keyring gives, for each connection. */
    secretsOf(connections: readonly SavedConnection[]): Promise<ConnectionSecrets[]>;
}

interface Asked extends SecretQuestion {
    /** Whoever needs the connection. */
    waiting: ((secrets: ConnectionSecrets | null) => void)[];
}

function readSecrets(text: string | undefined): ConnectionSecrets {
    try {
        return text ? (JSON.parse(text) as ConnectionSecrets) : {};
    } catch {
        return {};
    }
}

/** Whether the keyring has to be asked, which may have its owner unlock it. */
const hasKeptSecrets = ({ hasPassword, hasAssistantPassword, tunnel }: SavedConnection): boolean =>
    Boolean(hasPassword || hasAssistantPassword) || tunnelServers(tunnel).some(({ hasSecret }) => hasSecret);

/** In milliseconds. To start a process for the keyring holds up the back end for a moment, in which a new window wants its files. */
const firstLook = 1000;

/** Given secrets go before kept ones; only those that the connection has a use for are left. */
function joinSecrets({ tunnel }: SavedConnection, kept: ConnectionSecrets, given: ConnectionSecrets): ConnectionSecrets {
    const password = given.password ?? kept.password;
    const assistantPassword = given.assistantPassword ?? kept.assistantPassword;
    const servers = tunnelServers(tunnel).flatMap((server) => {
        const name = tunnelServerName(server);
        const secret = given.tunnel?.[name] ?? kept.tunnel?.[name];
        return secret ? [[name, secret] as const] : [];
    });
    return {
        ...(password ? { password } : {}),
        ...(assistantPassword ? { assistantPassword } : {}),
        ...(servers.length > 0 ? { tunnel: Object.fromEntries(servers) } : {}),
    };
}

/**
 * Says in the connection which secrets it has, so that a missing one is noticed. One that can't be had just now is still
 * there unless the user took it away.
 */
function mark(connection: SavedConnection, joined: ConnectionSecrets, given: ConnectionSecrets): SavedConnection {
    const markServer = (server: SshTunnel): SshTunnel => {
        const name = tunnelServerName(server);
        const isKept = server.hasSecret && given.tunnel?.[name] === undefined;
        return {
            ...server,
            hasSecret: joined.tunnel?.[name] || isKept ? true : undefined,
            through: server.through && markServer(server.through),
        };
    };
    const isKept = connection.hasPassword && given.password === undefined;
    const isAssistantKept = connection.hasAssistantPassword && given.assistantPassword === undefined;
    return {
        ...connection,
        hasPassword: joined.password || isKept ? true : undefined,
        hasAssistantPassword: joined.assistantPassword || isAssistantKept ? true : undefined,
        tunnel: connection.tunnel && markServer(connection.tunnel),
    };
}

/** The saved connections and their secrets. `proxy` gives the network settings' proxy. */
export function createConnectionStore(folder: string, secrets: SecretStore, proxy: () => Promise<Target["proxy"]>): ConnectionStore {
    const file = createConnectionFile(folder);
    const listeners = new Set<() => void>();
    const refused = new Set<string>();
    let looked: Promise<void> | undefined;
    const questions = new Map<string, Asked>();
    const recentNos = createRecentNos();
    const find = async (id: string): Promise<SavedConnection | undefined> => (await file.read())?.find((entry) => entry.id === id);
    const tell = (): void => listeners.forEach((listener) => listener());

    /** Asks the keyring once for all of them, and only where there is something to ask for. */
    async function secretsOf(connections: readonly SavedConnection[]): Promise<ConnectionSecrets[]> {
        const asked = connections.filter(hasKeptSecrets).map(({ id }) => id);
        const read = await secrets.readAll(asked);
        const kept = new Map(asked.map((id, at) => [id, readSecrets(read[at])]));
        return connections.map((connection) => joinSecrets(connection, kept.get(connection.id) ?? {}, {}));
    }

    const targetOf = async (connection: SavedConnection, given: ConnectionSecrets): Promise<Target> => ({
        connection,
        secrets: joinSecrets(connection, (await secretsOf([connection]))[0]!, given),
        proxy: await proxy(),
    });

    const whyAsked = (id: string): string => {
        const noKeyring = secrets.whyNoKeyring();
        return refused.has(id)
            ? "The server refused the one that Pelquin has."
            : noKeyring
              ? `This computer has no keyring that could keep it (${noKeyring}), so Pelquin asks once after each start.`
              : "This computer's keyring doesn't have it.";
    };

    /** Settles when the user has answered; undefined when there is nothing to ask. */
    function ask({ id, hasPassword, tunnel }: SavedConnection, known: ConnectionSecrets): Promise<ConnectionSecrets | null> | undefined {
        const password = refused.has(id) || Boolean(hasPassword && !known.password);
        const servers = tunnelServers(tunnel)
            .filter((server) => server.hasSecret && !known.tunnel?.[tunnelServerName(server)])
            .map(tunnelServerName);
        if (!password && servers.length === 0) {
            return undefined;
        }
        if (recentNos.has(id)) {
            return Promise.resolve(null);
        }
        return new Promise((resolve) => {
            const question = questions.get(id) ?? { connection: id, why: whyAsked(id), password, tunnel: servers, waiting: [] };
            question.waiting.push(resolve);
            questions.set(id, question);
            tell();
        });
    }

    function settle(id: string, given: ConnectionSecrets | null): void {
        const waiting = questions.get(id)?.waiting ?? [];
        questions.delete(id);
        waiting.forEach((resolve) => resolve(given));
    }

    async function saveAll(given: readonly GivenConnection[]): Promise<void> {
        const saved = new Map<string, SavedConnection>();
        const kept = await secretsOf(given.map(({ connection }) => connection));
        const fresh: KeptSecret[] = [];
        for (const [at, { connection, secrets: some }] of given.entries()) {
            const joined = joinSecrets(connection, kept[at]!, some);
            const hasAny = Object.keys(joined).length > 0;
            if (hasAny || hasKeptSecrets(connection)) {
                fresh.push([connection.id, hasAny ? JSON.stringify(joined) : undefined]);
            }
            refused.delete(connection.id);
            saved.set(connection.id, mark(connection, joined, some));
        }
        await secrets.writeAll(fresh);
        await file.change((entries) => {
            const changed = entries.map((entry) => {
                const { id = "" } = (entry ?? {}) as Partial<SavedConnection>;
                const now = saved.get(id);
                saved.delete(id);
                return now ?? entry;
            });
            return [...changed, ...saved.values()];
        });
        tell();
    }

    return {
        isUntouched: async () => (await file.read()) === undefined,
        async state() {
            // The list doesn't wait for it, nor does the window that is just being opened.
            looked ??= wait(firstLook, undefined, { ref: false }).then(secrets.look).then(tell);
            return {
                connections: (await file.read()) ?? [],
                questions: [...questions.values()].map(({ connection, why, password, tunnel }) => ({ connection, why, password, tunnel })),
                whyNoKeyring: secrets.whyNoKeyring(),
            };
        },
        onChange(listener) {
            listeners.add(listener);
            return () => listeners.delete(listener);
        },
        save: (connection, given) => saveAll([{ connection, secrets: given }]),
        saveAll,
        async setAssistant(id, access) {
            await file.change((entries) =>
                entries.map((entry) => (hasId(entry, id) ? { ...(entry as SavedConnection), assistant: access ?? undefined } : entry)),
            );
            tell();
        },
        async remove(id) {
            const connection = await find(id);
            await file.change((entries) => entries.filter((entry) => !hasId(entry, id)));
            if (connection && hasKeptSecrets(connection)) {
                await secrets.write(id, undefined);
            }
            settle(id, null);
            tell();
        },
        async answer(id, given) {
            const connection = await find(id);
            if (given && connection) {
                await secrets.write(id, JSON.stringify(joinSecrets(connection, (await secretsOf([connection]))[0]!, given)));
            }
            refused.delete(id);
            if (!given) {
                recentNos.note(id);
            }
            settle(id, given);
            tell();
        },
        async target(id) {
            const connection = await find(id);
            if (!connection) {
                throw new Error("This connection is no longer saved. Choose another one.");
            }
            const target = await targetOf(connection, {});
            const answered = ask(connection, target.secrets);
            if (!answered) {
                return target;
            }
            if (!(await answered)) {
                throw new Error(`Not connected: no password was given for ${connection.name}.`);
            }
            return targetOf(connection, {});
        },
        targetOf,
        secretsOf,
        async refused(id, { code = "", message }) {
            const connection = await find(id);
            if (connection && isWrongPassword(connection.engine, `${code} ${message}`)) {
                refused.add(id);
            }
        },
    };
}
