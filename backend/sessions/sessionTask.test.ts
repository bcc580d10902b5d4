import { connect, createServer, type AddressInfo } from "node:net";
import { afterAll, expect, test, vi } from "vitest";
import { databaseServer } from "../../tools/databaseServers.ts";
import type { SessionReport } from "./protocol.ts";
import sessionTask from "./sessionTask.ts";

const server = await databaseServer("postgresql");
afterAll(() => {
    vi.useRealTimers();
});

/** As when the computer has slept. */
const sleep = (): void => void vi.useFakeTimers({ toFake: ["Date"], now: Date.now() + 31_000 });

test.runIf(server)("nothing is sent into a connection that has died in silence", async () => {
    vi.spyOn(process, "exit").mockImplementation((() => {}) as never);
    let isSilent = false;
    let sent = "";
    const relay = createServer((client) => {
        const real = connect(server!.port, "127.0.0.1");
        client.on("data", (data) => {
            sent += data.toString("latin1");
            return isSilent || real.write(data);
        });
        real.on("data", (data) => isSilent || client.write(data));
    }).listen(0, "127.0.0.1");
    await new Promise((resolve) => {
        relay.once("listening", resolve);
    });
    const { port } = relay.address() as AddressInfo;
    const reports: SessionReport[] = [];
    const last = (): string | undefined => reports.at(-1)?.is;
    const order = sessionTask(async (report) => void reports.push(report));
    const query = { do: "query", statement: { text: "select 'once'" } } as const;
    const connection = { id: "a", name: "A", engine: "pgsql", host: "127.0.0.1", port, user: "postgres", tls: "off" } as const;
    order({ do: "open", target: { connection, secrets: {} } });
    await expect.poll(last).toBe("opened");
    sleep();
    order(query);
    await expect.poll(last).toBe("answered");
    isSilent = true;
    sent = "";
    sleep();
    order(query);
    await expect.poll(last).toBe("lost");
    expect(reports.at(-1)).toMatchObject({ why: "The server hasn't answered for 5 s, so the statement was not sent.", wasIdle: true });
    expect(sent).not.toContain("once");
    relay.close();
});
