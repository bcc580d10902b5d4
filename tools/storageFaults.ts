// Simulates a bad network and a busy service before the emulator and its doubles.
import { createHash } from "node:crypto";
import { createServer, request as sendOn, type IncomingMessage, type Server, type ServerResponse } from "node:http";
import type { AddressInfo } from "node:net";
import type { StorageEmulator } from "./storageEmulator.ts";

const faults = {
    /** The service is overloaded. */
    busy: 503,
    tooMany: 429,
    /** The service reports a failure, although it has carried out the request. */
    fault: 500,
    /** The connection ends before the request arrives. */
    refused: undefined,
    /** The request is carried out, but the connection ends before the answer. */
    lost: undefined,
    /** The connection ends in the middle of the answer. */
    cut: undefined,
    /** The request is carried out, but never answered. */
    silent: undefined,
} satisfies Record<string, number | undefined>;

export type Fault = keyof typeof faults;
const allKinds = Object.keys(faults) as Fault[];

export interface StorageFaults extends StorageEmulator {
    /** How often each fault has occurred. */
    struck: Record<Fault, number>;
    /** The share of requests that fail, from 0 to 1. */
    share: number;
    /** The faults that can occur. */
    kinds: readonly Fault[];
    /** Whether there is no network at all. */
    isOut: boolean;
    end: () => Promise<void>;
}

/** A request fails at most this many times, so that everything finishes in the end. */
const mostStrikes = 3;

/** Identifies a request across runs. Generated ids and signatures are ignored. */
const identityOf = ({ method, url = "", headers }: IncomingMessage): string => {
    const { pathname, searchParams } = new URL(url, "http://storage");
    const block = Buffer.from(searchParams.get("blockid") ?? "", "base64").toString();
    const query = ["comp", "restype", "action", "prefix", "marker"].map((name) => searchParams.get(name) ?? "");
    const range = headers["x-ms-range"] ?? headers["x-ms-blob-condition-appendpos"] ?? "";
    return [method, decodeURIComponent(pathname), block, ...query, range]
        .join(" ")
        .replaceAll(/[\da-f]{8}(?:-[\da-f]{4}){3}-[\da-f]{12}/g, "id");
};

function refuse(request: IncomingMessage, response: ServerResponse, status: number): void {
    const code = status === 500 ? "InternalError" : "ServerBusy";
    response.writeHead(status, { "content-type": "application/xml", "x-ms-error-code": code });
    response.end(
        request.method === "HEAD" ? undefined : `<?xml version="1.0"?><Error><Code>${code}</Code><Message>${code}</Message></Error>`,
    );
}

export async function startStorageFaults(emulator: StorageEmulator, seed: number): Promise<StorageFaults> {
    const servers: Server[] = [];
    const seen = new Map<string, number>();
    const struck = Object.fromEntries(allKinds.map((kind) => [kind, 0])) as StorageFaults["struck"];

    function faultOf(request: IncomingMessage): Fault | undefined {
        const identity = identityOf(request);
        const times = (seen.get(identity) ?? 0) + 1;
        seen.set(identity, times);
        const dice = createHash("md5").update(`${seed} ${times} ${identity}`).digest();
        const isStruck = times <= mostStrikes && dice.readUInt32BE(0) / 2 ** 32 < front.share;
        return isStruck ? front.kinds[dice.readUInt32BE(4) % front.kinds.length] : undefined;
    }

    function answer(port: number, request: IncomingMessage, response: ServerResponse): void {
        const fault = front.isOut ? "refused" : faultOf(request);
        if (fault) {
            struck[fault]++;
        }
        if (fault === "refused") {
            request.socket.destroy();
            return;
        }
        if (fault === "busy" || fault === "tooMany") {
            request.resume().on("end", () => refuse(request, response, faults[fault]));
            return;
        }
        const { method, headers, url } = request;
        const onward = sendOn(`http://127.0.0.1:${port}${url}`, { method, headers }, (passed) => {
            if (!fault) {
                response.writeHead(passed.statusCode!, passed.headers);
                passed.pipe(response);
                return;
            }
            const parts: Buffer[] = [];
            passed.on("data", (part: Buffer) => parts.push(part));
            passed.on("end", () => {
                const body = Buffer.concat(parts);
                if (fault === "fault") {
                    refuse(request, response, faults.fault);
                } else if (fault === "cut" && body.length > 1) {
                    response.writeHead(passed.statusCode!, passed.headers);
                    response.write(body.subarray(0, body.length >> 1), () => request.socket.destroy());
                } else if (fault !== "silent") {
                    request.socket.destroy();
                }
            });
        });
        onward.on("error", () => request.socket.destroy());
        request.pipe(onward);
        request.on("error", () => onward.destroy());
    }

    async function before(port: number | undefined): Promise<number | undefined> {
        if (port === undefined) {
            return undefined;
        }
        const server = createServer((request, response) => answer(port, request, response));
        servers.push(server);
        await new Promise<void>((resolve) => {
            server.listen(0, "127.0.0.1", resolve);
        });
        return (server.address() as AddressInfo).port;
    }

    const { blob, dfs, file } = emulator;
    const front: StorageFaults = {
        ...emulator,
        blob: (await before(blob))!,
        ...(dfs !== undefined && { dfs: await before(dfs) }),
        ...(file !== undefined && { file: await before(file) }),
        struck,
        share: 0.2,
        kinds: allKinds,
        isOut: false,
        async end() {
            for (const server of servers) {
                server.closeAllConnections();
                await new Promise((resolve) => {
                    server.close(resolve);
                });
            }
        },
    };
    return front;
}
