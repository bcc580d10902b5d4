import { createSocket } from "node:dgram";
import { ConnectError } from "./connectError.ts";

const browserPort = 1434;
/** Packets can get lost, so the request is sent this many times. */
const tries = 3;
const answerTimeout = 1500;

/** Asks the browser service of a SQL Server computer for the port of a named instance. */
export function findInstancePort(host: string, instance: string, askedAt: number = browserPort): Promise<number> {
    return new Promise((resolve, reject) => {
        const socket = createSocket(host.includes(":") ? "udp6" : "udp4");
        let isSettled = false;
        const settle = (act: () => void): void => {
            // If looking up the name takes long, each request fails by itself, and closing the socket again would end the process.
            if (!isSettled) {
                isSettled = true;
                clearInterval(timer);
                socket.close();
                act();
            }
        };
        const fail = (what: string, advice: string): void => settle(() => reject(new ConnectError("port", what, advice)));
        const question = Buffer.concat([Buffer.from([4]), Buffer.from(instance), Buffer.from([0])]);
        let asked = 0;
        const ask = (): void => {
            if (asked++ === tries) {
                fail(
                    `${host} didn't report which port its instance ${instance} uses.`,
                    "Enter the port, or check the instance's name and whether the service SQL Server Browser is running there.",
                );
                return;
            }
            socket.send(question, askedAt, host, (error) => {
                if (error) {
                    fail(`There is no computer named "${host}".`, "Check its spelling. Names in a company's network may need its VPN.");
                }
            });
        };
        const timer = setInterval(ask, answerTimeout);
        socket.on("error", () => {});
        socket.on("message", (answer) => {
            // After 3 bytes, the answer has names and values, separated by semicolons.
            const words = answer.toString("latin1", 3).split(";");
            const port = Number(words[words.indexOf("tcp") + 1]);
            if (words.includes("tcp") && port > 0) {
                settle(() => resolve(port));
            } else {
                fail(
                    `The instance ${instance} of ${host} doesn't accept connections over the network.`,
                    "Its administrator can turn on TCP/IP.",
                );
            }
        });
        ask();
    });
}
