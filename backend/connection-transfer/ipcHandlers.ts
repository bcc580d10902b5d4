/*
 * Answers the request to export chosen connections to a file. Their current state comes from the
 * store, and their secrets too if there is a passphrase; the assistant's settings are removed
 * before the text is made and written. The reply holds the outcome of the write and the names of
 * connections whose secrets couldn't be included.
 */
import type { Ipc } from "../../desktop/ipc.ts";
import type { ConnectionStore } from "../connections/connectionStore.ts";
import { tunnelServerName, tunnelServers } from "../connections/savedConnection.ts";
import type { FileProcess } from "../files/fileProcess.ts";
import { wholePath } from "../files/folders.ts";
import { writeExportedFile, type ExportedConnection } from "../connection-import/exportedFile.ts";
import { CONNECTION_TRANSFER_CHANNELS, type ConnectionTransferRequests } from "./requests.ts";

/**
 * True if the connection says it has a secret that wasn't found, be it its own password or that of
 * one server in the tunnel.
 */
const lacksSecret = ({ connection: { hasPassword, tunnel }, secrets }: ExportedConnection): boolean =>
    Boolean(hasPassword && !secrets.password)
    || tunnelServers(tunnel).some((server) => server.hasSecret && !secrets.tunnel?.[tunnelServerName(server)]);

/** Removes the assistant's settings, since whoever imports the file should decide what it may do. */
function withoutAssistant({ connection, secrets }: ExportedConnection): ExportedConnection {
    const { assistant: _access, assistantUser: _user, hasAssistantPassword: _kept, ...rest } = connection;
    const { assistantPassword: _password, ...others } = secrets;
    return { connection: rest, secrets: others };
}

export function registerConnectionTransferIpcHandlers(ipc: Ipc, store: ConnectionStore, files: FileProcess): void {
    ipc.handle<ConnectionTransferRequests>(CONNECTION_TRANSFER_CHANNELS, {
        async exportTo({ connections: chosen, passphrase, path, known }) {
            const { connections } = await store.state();
            // The result follows the order of the store, not of the request, and ids that no
            // longer exist are skipped.
            const found = connections.filter(({ id }) => chosen.includes(id));
            // Without a passphrase the secrets aren't even read. Otherwise they are matched to the
            // connections by position below.
            const secrets = passphrase === undefined ? [] : await store.secretsOf(found);
            const exported = found.map((connection, at) => withoutAssistant({ connection, secrets: secrets[at] ?? {} }));
            const text = await writeExportedFile(exported, passphrase);
            const format = { encoding: "utf-8", hasMark: false, lineEnd: "\n" } as const;
            return {
                outcome: await files.ask("writeText", wholePath(path), text, format, known),
                withoutSecret: passphrase === undefined ? [] : exported.filter(lacksSecret).map(({ connection }) => connection.name),
            };
        },
    });
}
