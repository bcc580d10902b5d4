import { readServer, type Address } from "../../backend/connections/readAddress.ts";
import type { ConnectionSecrets, SavedConnection } from "../../backend/connections/savedConnection.ts";
import { engines, type EngineId } from "../../language/engines.ts";
import { changedElsewhere } from "../pieces/changedElsewhere.ts";

/** A connection as edited in its form. `completed` fills in missing values. */
export type ConnectionDraft = Omit<SavedConnection, "name"> & { name?: string };

export const newDraft = (engine: EngineId): ConnectionDraft => ({ id: crypto.randomUUID(), engine });

/** Whether the host is this computer: one of its usual names, or the path of a socket. */
export const isThisComputer = (host: string): boolean =>
    /^(localhost|127\.[\d.]+|::1|\.|\(local\)|\/.*|)$/i.test(host.split("\\")[0]!.trim());

const oraclesOpenPort = 1521;

/**
 * Returns the encryption mode. By default, the server's certificate is verified. Encryption is off if the connection stays on this
 * computer, and on Oracle's default port, which doesn't support TLS.
 */
export const tlsOf = ({ tls, engine, host = "", port = oraclesOpenPort }: ConnectionDraft): NonNullable<SavedConnection["tls"]> =>
    tls ?? (isThisComputer(host) || (engine === "oracle" && port === oraclesOpenPort) ? "off" : "verify");

/** Returns the connection's name. Until the user enters one, it is derived from the server: "shop on db.example", "shop.db". */
export function nameOf({ name, engine, file = "", host: typed, database, tunnel }: ConnectionDraft): string {
    const host = tunnel && isThisComputer(typed ?? "") ? tunnel.host : typed;
    const server = host?.trim() || "this computer";
    const own = engine === "sqlite" ? file.split(/[/\\]/).at(-1) : database ? `${database} on ${server}` : host && server;
    return name?.trim() || own || engines[engine].name;
}

/** Whether the draft has enough values for a test. */
export const isComplete = ({ engine, file }: ConnectionDraft): boolean => engine !== "sqlite" || Boolean(file?.trim());

/** Returns the connection to save or test, without settings of other engines and empty values. Copied texts often end with a space. */
export function completed(typed: ConnectionDraft): SavedConnection {
    const draft = Object.fromEntries(
        Object.entries(typed).map(([name, value]) => [name, typeof value === "string" ? value.trim() : value]),
    ) as unknown as ConnectionDraft;
    const { id, engine, file, production, readOnly, assistant, host, schema, ...server } = draft;
    const values = {
        id,
        engine,
        name: nameOf(draft),
        production: production || undefined,
        readOnly: readOnly || undefined,
        assistant,
        ...(engine === "sqlite" ? { file } : { ...server, host: host || "localhost", tls: tlsOf(draft), name: nameOf(draft) }),
        ...(engine === "oracle" && { schema }),
    };
    return Object.fromEntries(
        Object.entries(values).filter(([, value]) => value !== undefined && value !== ""),
    ) as unknown as SavedConnection;
}

/** Formats the host and port in the engine's usual notation. */
export function serverText({ host = "", port, engine }: ConnectionDraft): string {
    if (port === undefined) {
        return host;
    }
    return engine === "mssql" ? `${host},${port}` : `${host.includes(":") ? `[${host}]` : host}:${port}`;
}

export const withServer = (draft: ConnectionDraft, typed: string): ConnectionDraft => ({
    ...draft,
    host: undefined,
    port: undefined,
    ...readServer(typed, draft.engine),
});

/**
 * Applies an address to the draft. Whatever the address does not mention stays, except for settings of the previous server. A saved password
 * is never sent to another server or used for another user, so it is replaced by an empty one.
 */
export function withAddress(
    draft: ConnectionDraft,
    secrets: ConnectionSecrets,
    address: Address,
): { draft: ConnectionDraft; secrets: ConnectionSecrets } {
    const { engine, host, user = draft.user } = address.connection;
    const isOtherServer = engine !== draft.engine || host !== draft.host;
    const changed = {
        ...draft,
        port: undefined,
        ...(isOtherServer && { tls: undefined, serverName: undefined, schema: undefined, usesReplica: undefined }),
        ...address.connection,
    };
    const isElsewhere = isOtherServer || changed.port !== draft.port;
    return {
        draft: changed,
        secrets: {
            ...secrets,
            ...((isElsewhere || user !== draft.user) && { password: "" }),
            ...(isElsewhere && { assistantPassword: "" }),
            ...address.secrets,
        },
    };
}

/** The saved state of a form's tab. */
export interface ConnectionFormState {
    draft: ConnectionDraft;
    /** The saved connection as it was when the draft was last changed. */
    base?: SavedConnection;
}

/** Returns the draft with changes made elsewhere in the meantime, for example by an import. */
export function currentDraft({ draft, base }: ConnectionFormState, saved: SavedConnection | undefined): ConnectionDraft {
    const changed = base && saved ? changedElsewhere(completed(draft), base, saved) : {};
    return Object.keys(changed).length === 0 ? draft : { ...draft, ...changed };
}
