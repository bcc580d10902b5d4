import { readServer, type Address } from "../../backend/connections/readAddress.ts";
import type { ConnectionSecrets, SavedConnection } from "../../backend/connections/savedConnection.ts";
import { engines, type EngineId } from "../../language/engines.ts";
import { changedElsewhere } from "../pieces/changedElsewhere.ts";

/** A connection as its form has it: what isn't typed yet has the value that `completed` gives it. */
export type ConnectionDraft = Omit<SavedConnection, "name"> & { name?: string };

export const newDraft = (engine: EngineId): ConnectionDraft => ({ id: crypto.randomUUID(), engine });

/** By a name for it, or by the path of a socket. */
export const isThisComputer = (host: string): boolean =>
    /^(localhost|127\.[\d.]+|::1|\.|\(local\)|\/.*|)$/i.test(host.split("\\")[0]!.trim());

const oraclesOpenPort = 1521;

/**
 * Encryption where the user has chosen none: the server has to prove who it is, except where nothing leaves this computer
 * and at Oracle's usual port, where no TLS is spoken.
 */
export const tlsOf = ({ tls, engine, host = "", port = oraclesOpenPort }: ConnectionDraft): NonNullable<SavedConnection["tls"]> =>
    tls ?? (isThisComputer(host) || (engine === "oracle" && port === oraclesOpenPort) ? "off" : "verify");

/** What the connection is called until the user names it: "shop on db.example", "shop.db". */
export function nameOf({ name, engine, file = "", host: typed, database, tunnel }: ConnectionDraft): string {
    const host = tunnel && isThisComputer(typed ?? "") ? tunnel.host : typed;
    const server = host?.trim() || "this computer";
    const own = engine === "sqlite" ? file.split(/[/\\]/).at(-1) : database ? `${database} on ${server}` : host && server;
    return name?.trim() || own || engines[engine].name;
}

/** Whether there is enough to try. */
export const isComplete = ({ engine, file }: ConnectionDraft): boolean => engine !== "sqlite" || Boolean(file?.trim());

/** What is saved and tested: nothing of another engine, and no empty values. */
export function completed(draft: ConnectionDraft): SavedConnection {
    const { id, engine, file, production, readOnly, assistant, host, ...server } = draft;
    const values = {
        id,
        engine,
        name: nameOf(draft),
        production: production || undefined,
        readOnly: readOnly || undefined,
        assistant,
        ...(engine === "sqlite"
            ? { file: file?.trim() }
            : { ...server, host: host?.trim() || "localhost", tls: tlsOf(draft), name: nameOf(draft) }),
    };
    return Object.fromEntries(
        Object.entries(values).filter(([, value]) => value !== undefined && value !== ""),
    ) as unknown as SavedConnection;
}

/** Host and port as people write them for this engine. */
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
        ...(isOtherServer && { tls: undefined, serverName: undefined }),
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

/** What a form's tab keeps. */
export interface ConnectionFormState {
    draft: ConnectionDraft;
    /** The saved connection as it was when the draft was last changed. */
    base?: SavedConnection;
}

/** The draft with what has been changed elsewhere since, by an import, say. */
export function currentDraft({ draft, base }: ConnectionFormState, saved: SavedConnection | undefined): ConnectionDraft {
    const changed = base && saved ? changedElsewhere(completed(draft), base, saved) : {};
    return Object.keys(changed).length === 0 ? draft : { ...draft, ...changed };
}
