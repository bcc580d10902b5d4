import { createSocket } from "node:dgram";
import { ConnectError } from "./connectError.ts";

const browserPort = 1434;
/** Packets get lost, so the question is asked this often. */
const tries = 3;
const answerTimeout = 1500;

/** The port of a named SQL Server instance, as its computer's browser service tells it. */
export function findInstancePort(host: string, instance: string, askedAt: number = browserPort): Promise<number> {
    return new Promise((resolve, reject) => {
        const socket = createSocket(host.includes(":") ? "udp6" : "udp4");
        const settle = (act: () => void): void => {
            clearInterval(timer);
            socket.close();
            act();
        };
        const fail = (what: string, advice: string): void => settle(() => reject(new ConnectError("port", what, advice)));
        const question = Buffer.concat([Buffer.from([4]), Buffer.from(instance), Buffer.from([0])]);
        let asked = 0;
        const ask = (): void => {
            if (asked++ === tries) {
                fail(
                    `${host} doesn't say which port its instance ${instance} uses.`,
                    "Give the port. Or check the instance's name, and whether the service SQL Server Browser runs there.",
                );
                return;
            }
            socket.send(question, askedAt, host, (error) => {
                if (error) {
                    fail(`There is no computer named "${host}".`, "Check its spelling. Names inside a company's network need its VPN.");
                }
            });
        };
        const timer = setInterval(ask, answerTimeout);
        socket.on("error", () => {});
        socket.on("message", (answer) => {
            // Behind 3 bytes: names and values, all parted by semicolons.
            const words = answer.toString("latin1", 3).split(";");
            const port = Number(words[words.indexOf("tcp") + 1]);
            if (words.includes("tcp") && port > 0) {
                settle(() => resolve(port));
            } else {
                fail(
                    `The instance ${instance} of ${host} doesn't accept connections over the network.`,
                    "Its administrator can switch TCP/IP on.",
                );
            }
        });
        ask();
    });
}
