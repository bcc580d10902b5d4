import { once } from "node:events";
import { request, type IncomingMessage } from "node:http";
import type { LastStart } from "./lastStart.ts";
import { proofOf } from "./server.ts";

/** What the running program answers a second start. */
export interface ShowAnswer {
    /** Whether its window has come to the front; missing if the program is about to end. */
    shown?: boolean;
    /** The running program was built from other sources, and its window offers to make way for this start. */
    mayMakeWay?: boolean;
}

export interface RunningProgram extends ShowAnswer {
    /** Settles when the running program has ended. Until then it remembers this start. */
    ended: Promise<unknown>;
}

/** In ms. */
const patience = 1500;

/** Asks the program of the last start for its window; undefined if that program doesn't answer, or isn't Pelquin. */
export async function showRunningProgram(
    { port, showKey }: Pick<LastStart, "port" | "showKey">,
    build: string,
): Promise<RunningProgram | undefined> {
    const address = `http://127.0.0.1:${port}/show?key=${proofOf(showKey, "secondStart")}&build=${encodeURIComponent(build)}`;
    const asking = request(address, { method: "POST" }).on("error", () => {});
    const tooLate = setTimeout(() => asking.destroy(new Error("No answer")), patience);
    try {
        asking.end();
        const [response] = (await once(asking, "response")) as [IncomingMessage];
        const [line] = (await once(response.setEncoding("utf8"), "data")) as [string];
        const { proof, ...answer } = JSON.parse(line) as ShowAnswer & { proof: string };
        if (proof === proofOf(showKey, "runningProgram")) {
            response.on("error", () => {}).resume();
            return { ...answer, ended: new Promise((resolve) => response.on("close", resolve)) };
        }
    } catch {
        // Nothing answers, or it isn't Pelquin.
    } finally {
        clearTimeout(tooLate);
    }
    asking.destroy();
    return undefined;
}
