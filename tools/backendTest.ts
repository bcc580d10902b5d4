import type { AddressInfo } from "node:net";
import { WebSocket, WebSocketServer } from "ws";
import { createIpc, type Ipc } from "../desktop/ipc.ts";
import { createConnection, type Connection } from "../src/backend/connection.ts";

/**
 * Connects a store of the window to a real back end without a browser: the areas that `register` adds answer over a real socket.
 * Returns a function that ends the back end.
 *
 *     const end = await openBackend(backend, (ipc) => registerWorkspaceIpcHandlers(ipc, folder));
 */
export async function openBackend(window: Connection, register: (ipc: Ipc) => void): Promise<() => Promise<void>> {
    const ipc = createIpc();
    register(ipc);
    const server = new WebSocketServer({ host: "127.0.0.1", port: 0 });
    // Ending the back end right away would break off a connection that is still being established.
    const connected = new Promise((resolve) => {
        server.once("connection", resolve);
    });
    server.on("connection", (socket) => ipc.connect(socket));
    await new Promise((resolve) => {
        server.on("listening", resolve);
    });
    // Node has no WebSocket of its own before version 22.
    Object.assign(globalThis, { WebSocket });
    window.open(`ws://127.0.0.1:${(server.address() as AddressInfo).port}/`);
    await connected;
    return async () => {
        await ipc.close(1000);
        server.close();
    };
}

/** Connects to a running app as its page in a browser does. */
export async function connectToApp(address: string): Promise<Connection> {
    const { headers } = await fetch(address, { redirect: "manual" });
    const [cookie] = headers.get("set-cookie")!.split(";");
    const { origin } = new URL(address);
    class PageSocket extends WebSocket {
        public constructor(to: string) {
            super(to, { headers: { cookie, origin } });
        }
    }
    Object.assign(globalThis, { WebSocket: PageSocket });
    const connection = createConnection();
    connection.open(origin.replace("http", "ws"));
    return connection;
}
