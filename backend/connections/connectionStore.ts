import { setTimeout as wait } from "node:timers/promises";
import { isDeepStrictEqual } from "node:util";
import { errorOf } from "../../desktop/openQuestions.ts";
import type { Failure } from "../../desktop/requests.ts";
import { isWrongPassword } from "./refusals.ts";
import { createConnectionFile, hasId } from "./connectionFile.ts";
import { hasSecrets, joinSecrets, markSecrets, readSecrets, secretChange } from "./connectionSecrets.ts";
import type { ConnectionsState, SecretQuestion } from "./requests.ts";
import {
    tunnelServerName,
    tunnelServers,
    type AssistantAccess,
    type ConnectionSecrets,
    type SavedConnection,
    type Target,
} from "./savedConnection.ts";
import { createRecentNos } from "./recentNos.ts";
import type { SecretChange, SecretStore } from "./secretStore.ts";

export interface GivenConnection {
    connection: SavedConnection;
    secrets: ConnectionSecrets;
}

export interface ConnectionStore {
    /** Whether a connection has ever been saved here. */
    isUntouched(): Promise<boolean>;
    state(): Promise<ConnectionsState>;
    /** Calls the listener after each change, until the returned function is called. */
    onChange(listener: () => void): () => void;
    save(connection: SavedConnection, given: ConnectionSecrets): Promise<void>;
    /** Saves all connections or, if the file can't be written, none. */
    saveAll(given: readonly GivenConnection[]): Promise<void>;
    /** Leaves the rest of the connection and its secrets unchanged. */
    setAssistant(id: string, access: AssistantAccess | null): Promise<void>;
    remove(id: string): Promise<void>;
    answer(id: string, secrets: ConnectionSecrets | null): Promise<void>;
    /** Returns what a session needs to reach the connection's server. Waits while the user is asked for a password. */
    target(id: string): Promise<Target>;
    /**
     * Call this when a server refused a session. If the password was wrong, the next `target` asks the user for another one, unless `used`
     * is already outdated: several sessions may be refused, some of them after the user has answered. Returns whether to try again.
     */
    refused(id: string, refusal: Pick<Failure, "message" | "code">, used: Target): Promise<boolean>;
    /** Returns the same as `target` for a connection that isn't saved, or that differs from the saved one. Never asks the user. */
    targetOf(connection: SavedConnection, given: ConnectionSecrets): Promise<Target>;
    /** Returns each connection's secrets from the keyring. */
    secretsOf(connections: readonly SavedConnection[]): Promise<ConnectionSecrets[]>;
}

interface Asked extends SecretQuestion {
    /** The calls that wait for an answer. */
    waiting: ((secrets: ConnectionSecrets | null) => void)[];
}

/**
 * Delay before the keyring is first used (ms). Starting its process blocks the back end for a moment, just when a new window loads its
 * files.
 */
const firstLook = 1000;

/** The saved connections and their secrets. `proxy` returns the proxy from the network settings. */
export function createConnectionStore(folder: string, secrets: SecretStore, proxy: () => Promise<Target["proxy"]>): ConnectionStore {
    const file = createConnectionFile(folder);
    const listeners = new Set<() => void>();
    const refused = new Set<string>();
    let looked: Promise<void> | undefined;
    const questions = new Map<string, Asked>();
    const recentNos = createRecentNos();
    const find = async (id: string): Promise<SavedConnection | undefined> => (await file.read())?.find((entry) => entry.id === id);
    const tell = (): void => listeners.forEach((listener) => listener());

    /** Queries the keyring once for all connections, and only if any of them has secrets. */
    async function secretsOf(connections: readonly SavedConnection[]): Promise<ConnectionSecrets[]> {
        const asked = connections.filter(hasSecrets).map(({ id }) => id);
        const read = await secrets.readAll(asked);
        const kept = new Map(asked.map((id, at) => [id, readSecrets(read[at])]));
        return connections.map((connection) => joinSecrets(connection, kept.get(connection.id) ?? {}, {}));
    }

    async function targetOf(connection: SavedConnection, given: ConnectionSecrets): Promise<Target> {
        const marked = markSecrets(connection, await find(connection.id), given);
        return { connection, secrets: joinSecrets(marked, (await secretsOf([marked]))[0]!, given), proxy: await proxy() };
    }

    /** The connection may be edited while the keyring is being unlocked. In that case, the new version is returned. */
    async function savedTarget(id: string): Promise<{ connection: SavedConnection; target: Target }> {
        for (;;) {
            const connection = await find(id);
            if (!connection) {
                throw new Error("This connection is no longer saved. Choose another one.");
            }
            const target = await targetOf(connection, {});
            if (isDeepStrictEqual(await find(id), connection)) {
                return { connection, target };
            }
        }
    }

    const whyAsked = (id: string, hasPassword: boolean | undefined): string => {
        const noKeyring = secrets.whyNoKeyring();
        return refused.has(id)
            ? hasPassword
                ? "The server refused the one that Pelquin has."
                : "The server requires a password, and none is saved for this connection."
            : noKeyring
              ? `This computer has no keyring to keep it in (${noKeyring}), so Pelquin asks once after each start.`
              : "This computer's keyring doesn't have it.";
    };

    /** Settles when the user has answered. Returns undefined if there is nothing to ask. */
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
            const question = questions.get(id) ?? {
                connection: id,
                why: whyAsked(id, hasPassword),
                password,
                tunnel: servers,
                waiting: [],
            };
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
        const changes: SecretChange[] = [];
        // Save the connections first. If a secret is missing later, the user is asked for it, but a secret without a connection would never be deleted.
        await file.change((entries) => {
            const saved = new Map(
                given.map(({ connection, secrets: typed }) => {
                    const before = entries.find((entry) => hasId(entry, connection.id)) as SavedConnection | undefined;
                    const now = markSecrets(connection, before, typed);
                    const change = secretChange(before, now, typed);
                    if (change) {
                        changes.push(change);
                    }
                    return [now.id, now];
                }),
            );
            const changed = entries.map((entry) => {
                const { id = "" } = (entry ?? {}) as Partial<SavedConnection>;
                const now = saved.get(id);
                saved.delete(id);
                return now ?? entry;
            });
            return [...changed, ...saved.values()];
        });
        given.forEach(({ connection }) => refused.delete(connection.id));
        await secrets.changeAll(changes);
        tell();
    }

    return {
        isUntouched: async () => (await file.read()) === undefined,
        async state() {
            // Neither the list nor a window that is just opening waits for the keyring.
            looked ??= wait(firstLook, undefined, { ref: false }).then(secrets.look).then(tell);
            const connections = (await file.read()) ?? [];
            return {
                connections,
                problem: file.problem(),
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
            if (connection && hasSecrets(connection)) {
                await secrets.write(id, undefined);
            }
            settle(id, null);
            tell();
        },
        async answer(id, given) {
            const connection = await find(id);
            if (!given) {
                recentNos.note(id);
            }
            refused.delete(id);
            try {
                if (given && connection) {
                    await saveAll([{ connection, secrets: given }]);
                }
            } finally {
                // Pass the answer on, even if it could not be saved.
                settle(id, given);
                tell();
            }
        },
        async target(id) {
            const { connection, target } = await savedTarget(id);
            const answered = ask(connection, target.secrets);
            if (!answered) {
                return target;
            }
            const given = await answered;
            if (!given) {
                // The category tells pages not to try again automatically, which would repeat the question.
                const message = `Not connected: no password was given for ${connection.name}.`;
                throw errorOf({ message, category: "sign-in" });
            }
            return targetOf((await find(id)) ?? connection, given);
        },
        targetOf,
        secretsOf,
        async refused(id, { code = "", message }, used) {
            const connection = await find(id);
            if (!connection || !isWrongPassword(connection.engine, `${code} ${message}`)) {
                return false;
            }
            const [present] = await secretsOf([connection]);
            if (present!.password === used.secrets.password && connection.user === used.connection.user) {
                refused.add(id);
            }
            return true;
        },
    };
}
