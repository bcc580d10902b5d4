/** A request to a worker that knows scripts by name. */
export interface WorkerRequest<Question> {
    id: number;
    document: string;
    /** Undefined if the worker already has the newest text. */
    text: string | undefined;
    question: Question;
}

export interface CloseRequest {
    document: string;
    close: true;
}

export interface WorkerReply<Answer> {
    id: number;
    /** Null if the text has changed in the meantime. Missing while the worker is still busy. */
    answer?: Answer | null;
}

/** Asks a worker about scripts. The answer is null if the text has changed in the meantime. */
export interface WorkerClient<Question, Answer> {
    /** Sets the newest text of a script. */
    update(document: string, text: string): void;
    ask(document: string, question: Question): Promise<Answer | null>;
    /** Starts the worker in advance, so that it is ready for the first question. */
    warmUp(): void;
    close(document: string): void;
    /** Ends the worker until the next question to free its memory, unless it still has to answer something. */
    rest(): void;
    dispose(): void;
}

export type ScriptWorker = Pick<Worker, "postMessage" | "terminate" | "addEventListener">;

interface Caller<Question, Answer> {
    document: string;
    question: Question;
    isOvertaken: boolean;
    resolve: (answer: Answer | null) => void;
    reject: (error: Error) => void;
}

/**
 * The first question starts the worker, unless it was warmed up before. A worker that crashes, or doesn't answer for `longestSilence`
 * milliseconds, is replaced, and its callers get an error that contains `name`. A worker that is still busy with an old text may get less
 * time. Later questions then go to the next worker.
 */
export function createWorkerClient<Question, Answer>(
    name: string,
    start: () => ScriptWorker,
    longestSilence: number,
    longestWhenOvertaken?: number,
): WorkerClient<Question, Answer> {
    const scripts = new Map<string, { text: string; sent: boolean }>();
    /** All callers without an answer from the worker, including those that have already got null. */
    const callers = new Map<number, Caller<Question, Answer>>();
    let worker: ScriptWorker | undefined;
    /** A worker that is still loading isn't replaced because of a newer text, since the next one would take just as long. */
    let hasSpoken = false;
    let lastId = 0;
    let alarm: ReturnType<typeof setTimeout> | undefined;
    let abandoning: ReturnType<typeof setTimeout> | undefined;

    function stopClocks(): void {
        clearTimeout(alarm);
        clearTimeout(abandoning);
        abandoning = undefined;
    }

    function endWorker(tell: (caller: Caller<Question, Answer>) => void): void {
        stopClocks();
        worker?.terminate();
        worker = undefined;
        hasSpoken = false;
        scripts.forEach((script) => {
            script.sent = false;
        });
        const owed = [...callers.values()];
        callers.clear();
        owed.forEach(tell);
    }

    const replaceWorker = (fault: string): void =>
        endWorker(({ reject }) => reject(new Error(`${name} ${fault}. It restarts with the next change.`)));

    const setAlarm = (): void => {
        clearTimeout(alarm);
        alarm = setTimeout(replaceWorker, longestSilence, `has been silent for ${longestSilence / 1000} s and was stopped`);
    };

    function startWorker(): ScriptWorker {
        const started = start();
        started.addEventListener("message", ({ data: { id, answer } }: MessageEvent<WorkerReply<Answer>>) => {
            if (worker !== started) {
                return;
            }
            if (answer !== undefined) {
                callers.get(id)?.resolve(answer);
                callers.delete(id);
            }
            hasSpoken = true;
            stopClocks();
            if (callers.size > 0) {
                setAlarm();
            }
        });
        started.addEventListener("error", (event) => {
            if (worker === started) {
                replaceWorker(event.message ? `crashed (${event.message})` : "could not be loaded");
            }
        });
        return started;
    }

    const send = (message: WorkerRequest<Question> | CloseRequest): void => worker?.postMessage(message);

    function sendQuestion(id: number, caller: Caller<Question, Answer>): void {
        const { document, question } = caller;
        const script = scripts.get(document)!;
        worker ??= startWorker();
        if (callers.size === 0) {
            // Later questions don't reset the alarm, or a stuck worker would get more and more time.
            setAlarm();
        }
        callers.set(id, caller);
        send({ id, document, text: script.sent ? undefined : script.text, question });
        script.sent = true;
    }

    function abandonOvertaken(): void {
        const waiting = [...callers].filter(([, { isOvertaken }]) => !isOvertaken);
        endWorker(() => {});
        waiting.forEach(([id, caller]) => sendQuestion(id, caller));
    }

    const dismissCallers = (document: string): void => {
        for (const caller of callers.values()) {
            if (caller.document === document) {
                caller.isOvertaken = true;
                caller.resolve(null);
            }
        }
    };

    return {
        update(document, text) {
            if (scripts.get(document)?.text !== text) {
                scripts.set(document, { text, sent: false });
                dismissCallers(document);
            }
        },
        ask(document, question) {
            if (!scripts.has(document)) {
                return Promise.resolve(null);
            }
            const [first] = callers.values();
            if (first?.isOvertaken && hasSpoken && longestWhenOvertaken !== undefined) {
                abandoning ??= setTimeout(abandonOvertaken, longestWhenOvertaken);
            }
            return new Promise((resolve, reject) => sendQuestion(++lastId, { document, question, isOvertaken: false, resolve, reject }));
        },
        warmUp() {
            worker ??= startWorker();
        },
        close(document) {
            scripts.delete(document);
            dismissCallers(document);
            send({ document, close: true });
        },
        rest() {
            if (callers.size === 0) {
                endWorker(() => {});
            }
        },
        dispose() {
            scripts.clear();
            endWorker(({ resolve }) => resolve(null));
        },
    };
}
