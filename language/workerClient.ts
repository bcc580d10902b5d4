/** What the window asks of a worker that knows scripts by name. */
export interface WorkerRequest<Question> {
    id: number;
    document: string;
    /** Missing when the worker has the newest text already. */
    text: string | undefined;
    question: Question;
}

export interface CloseRequest {
    document: string;
    close: true;
}

export interface WorkerReply<Answer> {
    id: number;
    /** Null for a text that has been overtaken; missing while the worker is still at it. */
    answer?: Answer | null;
}

/** Asks a worker about scripts. Null is the answer about a text that has been overtaken. */
export interface WorkerClient<Question, Answer> {
    /** Gives a script its newest text. */
    update(document: string, text: string): void;
    ask(document: string, question: Question): Promise<Answer | null>;
    /** Starts the worker before anybody asks, so that it is ready by then. */
    warmUp(): void;
    close(document: string): void;
    /** Gives the worker's memory back until the next question, unless it still owes an answer. */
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
 * The worker starts with the first question, unless it is warmed up before. One that crashes, or keeps silent for too long while it is asked something
 * (in milliseconds), is replaced and its callers are told; `name` says in the message who it was. One that
 * keeps silent over a text that has been overtaken may be given less time; the questions behind it go to the next worker.
 */
export function createWorkerClient<Question, Answer>(
    name: string,
    start: () => ScriptWorker,
    longestSilence: number,
    longestWhenOvertaken?: number,
): WorkerClient<Question, Answer> {
    const scripts = new Map<string, { text: string; sent: boolean }>();
    /** Everyone the worker still owes an answer, also those who have got null meanwhile. */
    const callers = new Map<number, Caller<Question, Answer>>();
    let worker: ScriptWorker | undefined;
    /** One that still loads is not replaced for a newer text: the next would load as long. */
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
            // Later questions don't set it again: they would give a stuck worker ever more time.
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
