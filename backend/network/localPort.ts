import { createServer, type AddressInfo } from "node:net";
import { pipeline, type Duplex } from "node:stream";
import type { Target } from "../connections/savedConnection.ts";
import { openStream } from "./openStream.ts";

const patience = 30_000;

/**
 * For drivers that open their socket themselves: a port on 127.0.0.1 that leads to the server, takes one connection and
 * closes. When the connection ends, the stream's `errored` may say why.
 */
export async function openLocalPort(host: string, port: number, target: Target): Promise<{ port: number; stream: Duplex }> {
    const stream = await openStream(host, port, target);
    const server = createServer({ allowHalfOpen: true }, (socket) => {
        server.close();
        clearTimeout(timer);
        pipeline(socket, stream, socket, () => {
            socket.destroy();
            stream.destroy();
        });
    });
    const timer = setTimeout(() => {
        server.close();
        stream.destroy();
    }, patience);
    server.maxConnections = 1;
    await new Promise<void>((resolve, reject) => {
        server.once("error", reject);
        server.listen(0, "127.0.0.1", resolve);
    });
    return { port: (server.address() as AddressInfo).port, stream };
}
