import { isEngineId } from "../../language/engines.ts";
import {
    tunnelServerName,
    tunnelServers,
    type ConnectionSecrets,
    type SavedConnection,
    type SshTunnel,
} from "../connections/savedConnection.ts";

export interface ValidatedConnection {
    /** Undefined if a known field has an invalid value, since the rest can't be trusted then. */
    connection?: SavedConnection;
    /** The fields that were left out, or the reason why the connection was refused. */
    refused: { field: string; why: string }[];
}

/** Returns the value without unknown fields, or throws the reason why it is invalid. */
type Reader = (value: unknown, refuse: (field: string, why: string) => void) => unknown;

class Refusal extends Error {
    /** The path of the field within the record. */
    public field = "";
}

const longestText = 1000;
const longestCertificates = 200_000;
/** The highest number of SSH servers in a chain. */
const deepestTunnel = 8;

// oxlint-disable-next-line no-control-regex -- they have no place in a name, and may hide what stands before them
const control = /[\0-\x1f\x7f]/;

function text(value: unknown): string {
    if (typeof value !== "string" || value === "") {
        throw new Refusal("It has to be text.");
    }
    if (value.length > longestText) {
        throw new Refusal(`It has ${value.length} characters; the limit is ${longestText}.`);
    }
    if (control.test(value)) {
        throw new Refusal("It contains invisible characters.");
    }
    return value;
}

/** Programs that receive this value as an argument would read a leading "-" as an option. */
function argument(value: unknown): string {
    if (text(value).startsWith("-")) {
        throw new Refusal('It can\'t begin with "-".');
    }
    return value as string;
}

/** For paths that the list doesn't show. If a path names another computer, Windows would sign in there. */
function pathHere(value: unknown): string {
    if (/^(\\\\|\/\/)/.test(text(value))) {
        throw new Refusal("It is on another computer.");
    }
    return value as string;
}

function certificates(value: unknown): string {
    const isText = typeof value === "string" && value.startsWith("-----BEGIN CERTIFICATE-----");
    return isText && value.length <= longestCertificates && !value.includes("\0") ? value : pathHere(value);
}

function port(value: unknown): unknown {
    if (!Number.isInteger(value) || (value as number) < 1 || (value as number) > 65_535) {
        throw new Refusal("It has to be a number from 1 to 65535.");
    }
    return value;
}

function yesOrNo(value: unknown): unknown {
    if (typeof value !== "boolean") {
        throw new Refusal("It has to be true or false.");
    }
    return value;
}

const fitting =
    (form: RegExp, what: string): Reader =>
    (value) => {
        if (typeof value !== "string" || !form.test(value)) {
            throw new Refusal(`It has to be ${what}.`);
        }
        return value;
    };

/** Reads only the fields of the table, and only if they have valid values. */
function readFields(record: unknown, readers: Record<string, Reader>, refuse: (field: string, why: string) => void): object {
    if (typeof record !== "object" || record === null || Array.isArray(record)) {
        throw new Refusal("It has to be an object with fields.");
    }
    const values: [string, unknown][] = [];
    for (const [field, value] of Object.entries(record)) {
        if (!Object.hasOwn(readers, field)) {
            refuse(field.slice(0, 60), "Pelquin doesn't have this setting.");
            continue;
        }
        try {
            values.push([field, readers[field]!(value, (inner, why) => refuse(`${field}.${inner}`, why))]);
        } catch (error) {
            if (error instanceof Refusal) {
                error.field = error.field === "" ? field : `${field}.${error.field}`;
            }
            throw error;
        }
    }
    return Object.fromEntries(values);
}

const tunnelAt =
    (depth: number): Reader =>
    (value, refuse) => {
        if (depth > deepestTunnel) {
            throw new Refusal(`It has more than ${deepestTunnel} servers.`);
        }
        const readers = {
            sign: fitting(/^(password|key|agent|system)$/, "password, key, agent or system"),
            host: argument,
            port,
            user: argument,
            keyFile: pathHere,
            hasSecret: yesOrNo,
            through: (inner, tell) => tunnelAt(depth + 1)(inner, tell),
        } satisfies Record<keyof SshTunnel, Reader>;
        const tunnel = readFields(value, readers, refuse) as SshTunnel;
        if (!tunnel.sign || !tunnel.host) {
            throw new Refusal("It needs a host and a way to sign in.");
        }
        return tunnel;
    };

/** The assistant's settings are never imported from a file. */
export type AssistantSettings = Pick<SavedConnection, "assistant" | "assistantUser" | "hasAssistantPassword">;

const readers = {
    // The id is used in file names.
    id: fitting(/^[\w-]{1,100}$/, "letters and digits"),
    engine(value) {
        if (!isEngineId(value)) {
            throw new Refusal("Pelquin doesn't support this engine.");
        }
        return value;
    },
    name: text,
    host: argument,
    port,
    user: text,
    hasPassword: yesOrNo,
    database: text,
    schema: text,
    file: text,
    tls: fitting(/^(verify|encrypt|off)$/, "verify, encrypt or off"),
    authorities: certificates,
    serverName: text,
    tunnel: tunnelAt(1),
    timeZone: fitting(/^[\w+:/-]{1,64}$/, "the name or the offset of a time zone"),
    production: yesOrNo,
    readOnly: yesOrNo,
    usesReplica: yesOrNo,
} as const satisfies Record<Exclude<keyof SavedConnection, keyof AssistantSettings>, Reader>;

/**
 * Checks an exported connection. Unknown fields are left out. If a known field has an invalid value, the whole connection is refused, since
 * it might be less safe without that field, such as a tunnel or the read-only setting.
 */
export function validateExportedConnection(record: unknown): ValidatedConnection {
    const refused: ValidatedConnection["refused"] = [];
    try {
        const connection = readFields(record, readers, (field, why) => refused.push({ field, why })) as SavedConnection;
        const missing = (["id", "engine", "name"] as const).find((field) => connection[field] === undefined);
        return missing ? { refused: [...refused, { field: missing, why: "It is missing." }] } : { connection, refused };
    } catch (error) {
        if (!(error instanceof Refusal)) {
            throw error;
        }
        return { refused: [...refused, { field: error.field || "The connection", why: error.message }] };
    }
}

/** Returns only the secrets that the connection uses. */
export function validateSecrets(connection: SavedConnection, given: unknown): ConnectionSecrets {
    const { password, tunnel } = (typeof given === "object" && given !== null ? given : {}) as { password?: unknown; tunnel?: unknown };
    const ofServers = new Map(Object.entries(typeof tunnel === "object" && tunnel !== null ? tunnel : {}));
    const servers = tunnelServers(connection.tunnel).flatMap((server) => {
        const secret: unknown = ofServers.get(tunnelServerName(server));
        return typeof secret === "string" ? [[tunnelServerName(server), secret] as const] : [];
    });
    return {
        ...(typeof password === "string" && password !== "" ? { password } : {}),
        ...(servers.length > 0 ? { tunnel: Object.fromEntries(servers) } : {}),
    };
}
