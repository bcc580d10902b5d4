/*
 * Answers the window's requests to find, read and import connections. Reading is left to the file
 * process; its result is kept here under a random id, and the window receives it without the
 * secrets. To import, the window sends back that id with the index of each chosen connection,
 * which is how the secrets are matched again. Only the latest offer is kept, so `take` has to
 * follow the read that it refers to.
 */
import { randomUUID } from "node:crypto";
import { isDeepStrictEqual } from "node:util";
import type { Ipc } from "../../desktop/ipc.ts";
import type { ConnectionStore } from "../connections/connectionStore.ts";
import { tunnelServerName, tunnelServers, type ConnectionSecrets, type SavedConnection } from "../connections/savedConnection.ts";
import type { FileProcess } from "../files/fileProcess.ts";
import { wholePath } from "../files/folders.ts";
import type { FoundConnection } from "./importerContract.ts";
import type { ReadConnections } from "./readConnections.ts";
import { CONNECTION_IMPORT_CHANNELS, type ConnectionImportRequests, type Offer } from "./requests.ts";

/** Everything that determines who receives a password. */
const wayOf = ({ engine, host, port, user, tls, authorities, serverName, tunnel }: SavedConnection): unknown => [
    engine,
    host,
    port,
    user,
    tls,
    authorities,
    serverName,
    tunnelServers(tunnel).map((server) => [tunnelServerName(server), server.sign, server.keyFile]),
];

/**
 * Names both passwords and each tunnel server explicitly instead of leaving them out.
 */
const noSecrets = ({ tunnel }: SavedConnection): ConnectionSecrets => ({
    password: "",
    assistantPassword: "",
    tunnel: Object.fromEntries(tunnelServers(tunnel).map((server) => [tunnelServerName(server), ""])),
});

export function registerConnectionImportIpcHandlers(ipc: Ipc, store: ConnectionStore, files: FileProcess): void {
    /** The secrets stay here, since they are never sent to the window. */
    let offered: { id: string; found: FoundConnection[] } | undefined;

    function offer(read: ReadConnections): ReturnType<ConnectionImportRequests["readFile"]> {
        // A request for a passphrase leaves the previous offer in place.
        if ("passphrase" in read) {
            return read;
        }
        const { found, format, leftOut } = read;
        offered = { id: randomUUID(), found };
        // Must keep the order of `found`, since `take` uses the index to look up the secrets.
        const connections = found.map(({ connection, secrets, line }) => ({
            connection,
            line,
            hasSecrets: Object.keys(secrets).length > 0,
        }));
        return { id: offered.id, format, connections, leftOut } satisfies Offer;
    }

    ipc.handle<ConnectionImportRequests>(CONNECTION_IMPORT_CHANNELS, {
        usualFiles: () => files.ask("usualConnectionFiles"),
        readFile: async (path, passphrase) => offer(await files.ask("readConnectionFile", wholePath(path), passphrase)),
        readText: async (text) => offer(await files.ask("readConnectionText", "the text", text)),
        async take(id, taken) {
            // Also refuses a second `take` of the same offer, which is gone after the first.
            if (offered?.id !== id) {
                throw new Error("Another file has been read in the meantime. Read this one again.");
            }
            const { found } = offered;
            // Done before the first await, so that a file read in the meantime can't exchange the
            // secrets. An index outside the offer fails here, before anything is saved.
            const given = taken.map(({ at, connection }) => ({ connection, secrets: found[at]!.secrets }));
            // Stored connections are matched by id. A new name alone doesn't count as a
            // redirection, but another host or user does.
            const { connections } = await store.state();
            // A file must not redirect a stored password to another server.
            const redirected = connections.filter((before) =>
                taken.some(({ connection }) => connection.id === before.id && !isDeepStrictEqual(wayOf(connection), wayOf(before))),
            );
            if (redirected.length > 0) {
                // Saves the stored settings, not the imported ones. This has to come first: after
                // the import, it would put the old settings back.
                await store.saveAll(redirected.map((connection) => ({ connection, secrets: noSecrets(connection) })));
            }
            await store.saveAll(given);
            // Reached only if saving succeeded, so a failed import can be tried again with the
            // same id.
            offered = undefined;
        },
    });
}
