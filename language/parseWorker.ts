import type { Findings } from "./checks/checkedScript.ts";
import type { EngineId } from "./engines.ts";
import type { ParseReply, ParseRequest } from "./parseMessages.ts";
import { createLoader } from "./loadTSqlParser.ts";
import { scriptMakers, type Script } from "./scripts.ts";
import type { CloseRequest } from "./workerClient.ts";

/** How long newer requests may wait for their turn (ms), unless a single part of a script takes longer. */
const turn = 30;

/** Each engine has a worker of its own, which bears its name. */
const engine = self.name as EngineId;
const loading = scriptMakers[engine]();
const scripts = new Map<string, Script>();

const reply = (message: ParseReply): void => self.postMessage(message);

/** Lets the messages in that have arrived meanwhile. */
const pause = (): Promise<void> => new Promise((resolve) => void setTimeout(resolve));

/** It learns more while nobody asks anything. */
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

/** The first statements that a parser reads take it ten times as long as later ones. They had better be nobody's. */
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
    // The parser is loaded; the window may now be less patient.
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
    // Before somebody asks what may stand at a place, who would hear of a failure then.
    loadCompleter().catch(() => {});
}

// Whoever asks first hears of a failure.
warmUp().catch(() => {});

self.addEventListener("message", ({ data }: MessageEvent<ParseRequest | CloseRequest>) => {
    answer(data).catch((error: unknown) => {
        // Outside of the promise it is a crash, which the window hears of. It then starts another worker.
        setTimeout(() => {
            throw error;
        });
    });
});
