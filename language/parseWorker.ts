import type { Findings } from "./checks/checkedScript.ts";
import type { EngineId } from "./engines.ts";
import type { ParseReply, ParseRequest } from "./parseMessages.ts";
import { scriptMakers, type Script } from "./scripts.ts";
import type { CloseRequest } from "./workerClient.ts";

/** How long newer requests may wait for their turn (ms), unless a single part of a script takes longer. */
const turn = 30;

/** Each engine has a worker of its own, which bears its name. */
const loading = scriptMakers[self.name as EngineId]();
const scripts = new Map<string, Script>();

// oxlint-disable-next-line unicorn/require-post-message-target-origin -- that is for windows
const reply = (message: ParseReply): void => self.postMessage(message);

/** Lets the messages in that have arrived meanwhile. */
const pause = (): Promise<void> => new Promise((resolve) => void setTimeout(resolve));

async function answer(request: ParseRequest | CloseRequest): Promise<void> {
    const makeScript = await loading;
    const { document } = request;
    if ("close" in request) {
        scripts.delete(document);
        return;
    }
    const { id, text, question } = request;
    if (text !== undefined) {
        scripts.set(document, makeScript(text, scripts.get(document)));
    }
    const script = scripts.get(document)!;
    // The parser is loaded; the window may now be less patient.
    reply({ id });
    await pause();
    const isNewest = (): boolean => scripts.get(document) === script;
    if (question.ask === "declarations") {
        reply({ id, answer: isNewest() && script.declarationsAt ? script.declarationsAt(question.offset) : null });
        return;
    }
    const reading = script.check();
    let findings: Findings | undefined;
    let turnEnd = performance.now() + turn;
    while (!findings && isNewest()) {
        const step = reading.next();
        findings = step.done ? step.value : undefined;
        if (performance.now() > turnEnd) {
            reply({ id });
            await pause();
            turnEnd = performance.now() + turn;
        }
    }
    reply({ id, answer: findings ?? null });
}

self.addEventListener("message", ({ data }: MessageEvent<ParseRequest | CloseRequest>) => {
    answer(data).catch((error: unknown) => {
        // Outside of the promise it is a crash, which the window hears of. It then starts another worker.
        setTimeout(() => {
            throw error;
        });
    });
});
