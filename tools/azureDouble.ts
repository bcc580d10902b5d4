// Azure for a signed-in user, behind a proxy. The storage is an emulator, and management requests are answered here.
import { readFileSync } from "node:fs";
import { createServer as createProxy } from "node:http";
import { createServer, type Server } from "node:https";
import { connect, type AddressInfo } from "node:net";
import { text } from "node:stream/consumers";
import { createPipelineRequest } from "@azure/core-rest-pipeline";
import type { DisksDouble } from "./azureDisks.ts";
import { makeCertificate } from "./certificate.ts";
import { entraDouble, type EntraDouble } from "./entraDouble.ts";
import { emulatorAccess, startEmulatorForTokens } from "./storageEmulator.ts";

export interface AzureDouble {
    /** Microsoft Entra, for the sign-in. */
    entra: EntraDouble;
    /** The proxy that redirects Azure's real addresses to this double. */
    proxyPort: number;
    /** Clients have to trust this certificate. */
    certificate: string;
    end: () => Promise<void>;
}

const management = "management.azure.com";
const login = "login.microsoftonline.com";
const account = "shopfiles";
const storageHosts = {
    blob: `${account}.blob.core.windows.net`,
    queue: `${account}.queue.core.windows.net`,
    table: `${account}.table.core.windows.net`,
};

/**
 * Serves as the account's `id` in the list and as the start of the `listKeys` path, so a client
 * that appends `/listKeys` to the id it got finds an answer.
 */
const resource = `/subscriptions/shop/resourceGroups/files/providers/Microsoft.Storage/storageAccounts/${account}`;

/** By method and path. Anything else doesn't exist. */
const answers: Record<string, () => object> = {
    "GET /subscriptions": () => ({ value: [{ subscriptionId: "shop", displayName: "Shop" }] }),
    "GET /subscriptions/shop/providers/Microsoft.Storage/storageAccounts": () => ({
        value: [
            { id: resource, name: account, location: "westeurope", properties: { allowSharedKeyAccess: true } },
            { id: `${resource}2`, name: "shoparchive", location: "northeurope", properties: { allowSharedKeyAccess: false } },
        ],
    }),
    // Only the key is taken from `emulatorAccess`, so the ports can be 0. The second account has
    // no such entry, and asking for its keys ends in a 404.
    [`POST ${resource}/listKeys`]: () => ({ keys: [{ value: emulatorAccess({ blob: 0, queue: 0, table: 0 }, account).secrets.key }] }),
};

const portOf = (server: Pick<Server, "address">): number => (server.address() as AddressInfo).port;

/** `user` is the person who signs in, and has access to `disks`. */
export async function startAzureDouble(folder: string, user: string, disks?: DisksDouble): Promise<AzureDouble> {
    // Clients check the certificate against the name they asked for, so each host that the proxy
    // redirects has to be in it.
    const files = makeCertificate(folder, [management, login, ...Object.values(storageHosts)]);
    const emulator = await startEmulatorForTokens(files);
    const entra = entraDouble(user);
    const services = createServer({ cert: readFileSync(files.certificate), key: readFileSync(files.key) }, async (request, response) => {
        const { host, authorization } = request.headers;
        const url = `https://${host}${request.url}`;
        // One server plays both hosts, and the Host header tells them apart. Sign-in comes first
        // because it has to work without a bearer token.
        if (host === login) {
            const { status, bodyAsText } = await entra.sendRequest(createPipelineRequest({ url, body: await text(request) }));
            response.writeHead(status, { "content-type": "application/json" }).end(bodyAsText);
            return;
        }
        // Without `disks`, the optional call skips its arguments too, and the body isn't read. An
        // undefined result passes the request on to `answers`.
        const ofDisks = host === management ? await disks?.answer(request.method!, url, await text(request)) : undefined;
        if (ofDisks) {
            const { status, headers, body } = ofDisks;
            response.writeHead(status, { "content-type": "application/json", ...headers }).end(JSON.stringify(body));
            return;
        }
        // `pathname` drops the query, so `GET /subscriptions?api-version=1` finds the entry `GET
        // /subscriptions`. A request without a bearer token gets the same 404 as an unknown path.
        const answer = authorization?.startsWith("Bearer ") ? answers[`${request.method} ${new URL(url).pathname}`] : undefined;
        response
            .writeHead(answer ? 200 : 404, { "content-type": "application/json" })
            .end(JSON.stringify(answer?.() ?? { error: { code: "ResourceNotFound", message: "There is no such resource." } }));
    });
    const proxy = createProxy();
    proxy.on("connect", (request, socket) => {
        const [host = ""] = request.url!.split(":");
        const service = (Object.keys(storageHosts) as (keyof typeof storageHosts)[]).find((one) => storageHosts[one] === host);
        // The name alone chooses the port: `shopfiles.queue.core.windows.net:443` leads to
        // `emulator.queue`, and the 443 is ignored.
        const port = service ? emulator[service] : host === management || host === login ? portOf(services) : undefined;
        if (port === undefined) {
            socket.end("HTTP/1.1 502 Bad Gateway\r\n\r\n");
            return;
        }
        // The client may start TLS once it reads the 200, so that is sent only when the local
        // connection stands. After that the bytes pass through still encrypted.
        const server = connect(port, "127.0.0.1", () => socket.write("HTTP/1.1 200 Connected\r\n\r\n"));
        server.pipe(socket).pipe(server);
        // `pipe` doesn't pass errors on, and an error event without a listener would end the
        // process. So each side destroys the other.
        server.on("error", () => socket.destroy());
        socket.on("error", () => server.destroy());
    });
    // Port 0 lets the system choose a free one, which `portOf` can read only after listening.
    // `services` goes first, so it has its port before the proxy takes connections.
    for (const server of [services, proxy]) {
        await new Promise<void>((resolve) => {
            server.listen(0, "127.0.0.1", resolve);
        });
    }
    return {
        proxyPort: portOf(proxy),
        certificate: files.certificate,
        entra,
        async end() {
            services.closeAllConnections();
            services.close();
            proxy.closeAllConnections();
            proxy.close();
            // Listens before the kill, so that the exit can't be missed.
            const exited = new Promise((resolve) => {
                emulator.process.once("exit", resolve);
            });
            emulator.process.kill("SIGKILL");
            await exited;
        },
    };
}
