import { createHash, createHmac } from "node:crypto";
import { mkdir, readFile, appendFile } from "node:fs/promises";
import { homedir } from "node:os";
import { dirname, join } from "node:path";
import { env, platform } from "node:process";
import type { HostKey } from "./sshTunnelHandshakeTypes.ts";

interface KnownKey {
    marker?: string;
    names: string;
    type: string;
    data: string;
}

const standardPort = 22;

const userFile = (): string => join(homedir(), ".ssh", "known_hosts");

const files = (): string[] => [
    userFile(),
    join(homedir(), ".ssh", "known_hosts2"),
    platform === "win32" ? join(env.PROGRAMDATA ?? "C:\\ProgramData", "ssh", "ssh_known_hosts") : "/etc/ssh/ssh_known_hosts",
];

const nameOf = (host: string, port: number): string => (port === standardPort ? host : `[${host}]:${port}`).toLowerCase();

export const fingerprintOf = (key: Buffer): string => `SHA256:${createHash("sha256").update(key).digest("base64").replace(/=+$/, "")}`;

/** The type of a key is its first field: a length of 4 bytes, then the text. */
const typeOf = (key: Buffer): string => key.subarray(4, 4 + key.readUInt32BE()).toString("latin1");

function parse(text: string): KnownKey[] {
    return text.split(/\r?\n/).flatMap((line) => {
        const words = line.trim().split(/\s+/);
        const marker = words[0]?.startsWith("@") ? words.shift() : undefined;
        const [names, type, data] = words;
        return names && type && data && !names.startsWith("#") ? [{ marker, names, type, data }] : [];
    });
}

/** `*` matches any characters, `?` a single one. Not a regular expression, since some patterns could take very long. */
function fitsPattern(pattern: string, name: string): boolean {
    let at = 0;
    let star = -1;
    let retry = 0;
    for (let index = 0; index < name.length;) {
        if (pattern[at] === "*") {
            star = at++;
            retry = index;
        } else if (pattern[at] === "?" || pattern[at] === name[index]) {
            at++;
            index++;
        } else if (star >= 0) {
            at = star + 1;
            index = ++retry;
        } else {
            return false;
        }
    }
    return /^\**$/.test(pattern.slice(at));
}

function fits(names: string, name: string): boolean {
    if (names.startsWith("|1|")) {
        const [, , salt = "", hash] = names.split("|");
        return createHmac("sha1", Buffer.from(salt, "base64")).update(name).digest("base64") === hash;
    }
    const patterns = names.toLowerCase().split(",");
    const isExcluded = patterns.some((pattern) => pattern.startsWith("!") && fitsPattern(pattern.slice(1), name));
    return !isExcluded && patterns.some((pattern) => fitsPattern(pattern, name));
}

export interface KnownHost {
    /** The types of the keys known for this host. A server with several keys should present one of these. */
    keyTypes: string[];
    check(key: Buffer): HostKey;
    /** Adds a key to the user's own file, as ssh does after the user has confirmed it. */
    remember(key: Buffer): Promise<void>;
}

/** Reads the entries for an SSH server from the user's and the system's files. */
export async function readKnownHost(host: string, port: number = standardPort): Promise<KnownHost> {
    const texts = await Promise.all(files().map((file) => readFile(file, "utf8").catch(() => "")));
    const entries = texts.flatMap(parse);
    const name = nameOf(host, port);
    const known = entries.filter(({ names }) => fits(names, name));
    // Like ssh, this accepts a key known for the host's standard port on its other ports too.
    const elsewhere =
        port === standardPort ? [] : entries.filter(({ marker, names }) => !marker && fits(names, nameOf(host, standardPort)));
    return {
        keyTypes: [...new Set(known.filter(({ marker }) => !marker).map(({ type }) => type))],
        check(key) {
            const fingerprint = fingerprintOf(key);
            const isKey = ({ data }: KnownKey): boolean => Buffer.from(data, "base64").equals(key);
            const plain = known.filter(({ marker }) => !marker);
            if (known.some((entry) => entry.marker === "@revoked" && isKey(entry))) {
                return { state: "revoked", fingerprint };
            }
            if ([...plain, ...elsewhere].some(isKey)) {
                return { state: "known", fingerprint };
            }
            if (plain.some(({ type }) => type === typeOf(key))) {
                return { state: "changed", fingerprint };
            }
            return { state: known.some(({ marker }) => marker === "@cert-authority") ? "certificate" : "unknown", fingerprint };
        },
        async remember(key) {
            const file = userFile();
            await mkdir(dirname(file), { recursive: true, mode: 0o700 });
            const before = await readFile(file, "utf8").catch(() => "");
            const gap = before && !before.endsWith("\n") ? "\n" : "";
            await appendFile(file, `${gap}${name} ${typeOf(key)} ${key.toString("base64")}\n`, { mode: 0o600 });
        },
    };
}
