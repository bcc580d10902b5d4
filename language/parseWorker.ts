import type { Findings } from "./checks/checkedScript.ts";
import type { EngineId } from "./engines.ts";
import type { ParseReply, ParseRequest } from "./parseMessages.ts";
import { createLoader } from "./loadTSqlParser.ts";
import { scriptMakers, type Script } from "./scripts.ts";
import type { CloseRequest } from "./workerClient.ts";

/** How long newer requests may have to wait, in milliseconds, unless a single part of a script takes longer. */
const turn = 30;

/** Each engine has its own worker, named after it. */
const engine = self.name as EngineId;
const loading = scriptMakers[engine]();
const scripts = new Map<string, Script>();

const reply = (message: ParseReply): void => self.postMessage(message);

/** Lets the worker receive messages that have arrived in the meantime. */
const pause = (): Promise<void> => new Promise((resolve) => void setTimeout(resolve));

/** Completion prepares itself while the worker is idle. */
const loadCompleter = createLoader(async () => {
    const { makeCompleter } = await import("./completion/index.ts");
    const { completer, practice } = await makeCompleter(engine);
    void practise(practice);
    return completer;
});

async function practise(practice: Generator<undefined, void>): Promise<void> {
    while (!practice.next().done) {
        await pause();
    }
}

/** A parser reads its first statements ten times slower than later ones, so these shouldn't be the user's. */
async function warmUp(): Promise<void> {
    const makeScript = await loading;
    const { samplesOf } = await import("./completion/samples.ts");
    for (const sample of await samplesOf(engine)) {
        for (const reading = makeScript(sample).check(); scripts.size === 0 && !reading.next().done;) {
            await pause();
        }
    }
}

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
    // Reports that the parser has loaded, so that the window can wait less from now on.
    reply({ id });
    await pause();
    const isNewest = (): boolean => scripts.get(document) === script;
    if (question.ask === "declarations") {
        reply({ id, answer: isNewest() && script.declarationsAt ? script.declarationsAt(question.offset) : null });
        return;
    }
    if (question.ask === "statement") {
        const { start, end } = script.reader.statementAt(question.offset) ?? { start: 0, end: 0 };
        reply({ id, answer: isNewest() && end > start ? { start, end } : null });
        return;
    }
    if (question.ask === "completion" || question.ask === "meaning") {
        const completer = await loadCompleter();
        const place = [script.reader, question.offset] as const;
        const answered = question.ask === "completion" ? completer.at(...place) : completer.meaningAt(...place);
        reply({ id, answer: (isNewest() && answered) || null });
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
    // Loaded before the first completion is needed. That request would report a failure.
    loadCompleter().catch(() => {});
}

// The first request reports a failure.
warmUp().catch(() => {});

self.addEventListener("message", ({ data }: MessageEvent<ParseRequest | CloseRequest>) => {
    answer(data).catch((error: unknown) => {
        // Thrown outside the promise, the error reaches the window as a crash of the worker. The window then starts another one.
        setTimeout(() => {
            throw error;
        });
    });
});
