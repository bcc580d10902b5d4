import type { ScriptError } from "../grammars/common/parse.ts";
import type { CloseRequest, ParseReply, ParseRequest, Question } from "./parseMessages.ts";
import type { ScopedDeclarations } from "./tsql/declarations/records.ts";

export type { ScopedDeclarations } from "./tsql/declarations/records.ts";

/** Asks the parser about scripts without keeping the caller's thread busy. Null is the answer about a text that has been overtaken. */
export interface ParseClient {
    /** Gives a script its newest text. */
    update(document: string, text: string): void;
    errorsOf(document: string): Promise<ScriptError[] | null>;
    /** The variables, cursors and table variables in scope at an offset. */
    declarationsAt(document: string, offset: number): Promise<ScopedDeclarations | null>;
    close(document: string): void;
    dispose(): void;
}

export type ParseWorker = Pick<Worker, "postMessage" | "terminate" | "addEventListener">;

interface Caller {
    document: string;
    resolve: (answer: ParseReply["answer"] | null) => void;
    reject: (error: Error) => void;
}

const startParseWorker = (): ParseWorker => new Worker(new URL("./parseWorker.ts", import.meta.url), { type: "module" });

/** How long a worker may keep silent while it is asked something (ms). The first large batch of a session can take seconds. */
const patience = 30_000;

export function createParseClient(start = startParseWorker, longestSilence = patience): ParseClient {
    const scripts = new Map<string, { text: string; sent: boolean }>();
    /** Everyone the worker still owes an answer, also those who have got null meanwhile. */
    const callers = new Map<number, Caller>();
    let worker: ParseWorker | undefined;
    let lastId = 0;
    let alarm: ReturnType<typeof setTimeout> | undefined;

    function endWorker(tell: (caller: Caller) => void): void {
        clearTimeout(alarm);
        worker?.terminate();
        worker = undefined;
        scripts.forEach((script) => {
            script.sent = false;
        });
        const owed = [...callers.values()];
        callers.clear();
        owed.forEach(tell);
    }

    const replaceWorker = (fault: string): void =>
        endWorker(({ reject }) => reject(new Error(`The T-SQL parser ${fault}. It starts anew with the next change.`)));

    const setAlarm = (): void => {
        clearTimeout(alarm);
        alarm = setTimeout(replaceWorker, longestSilence, `has been silent for ${longestSilence / 1000} s and was stopped`);
    };

    function startWorker(): ParseWorker {
        const started = start();
        started.addEventListener("message", ({ data: { id, answer } }: MessageEvent<ParseReply>) => {
            if (answer !== undefined) {
                callers.get(id)?.resolve(answer);
                callers.delete(id);
            }
            if (callers.size > 0) {
                setAlarm();
            } else {
                clearTimeout(alarm);
            }
        });
        started.addEventListener("error", (event) => {
            if (worker === started) {
                replaceWorker(event.message ? `crashed (${event.message})` : "could not be loaded");
            }
        });
        return started;
    }

    // oxlint-disable-next-line unicorn/require-post-message-target-origin -- that is for windows
    const send = (message: ParseRequest | CloseRequest): void => worker?.postMessage(message);

    function ask(document: string, question: Question): Promise<ParseReply["answer"] | null> {
        const script = scripts.get(document);
        if (!script) {
            return Promise.resolve(null);
        }
        worker ??= startWorker();
        if (callers.size === 0) {
            // Later questions don't set it again: they would give a stuck worker ever more time.
            setAlarm();
        }
        const id = ++lastId;
        send({ id, document, text: script.sent ? undefined : script.text, question });
        script.sent = true;
        return new Promise((resolve, reject) => void callers.set(id, { document, resolve, reject }));
    }

    const dismissCallers = (document: string): void =>
        callers.forEach((caller) => caller.document === document && caller.resolve(null));

    return {
        update(document, text) {
            if (scripts.get(document)?.text !== text) {
                scripts.set(document, { text, sent: false });
                dismissCallers(document);
            }
        },
        errorsOf: (document) => ask(document, { ask: "errors" }) as Promise<ScriptError[] | null>,
        declarationsAt: (document, offset) => ask(document, { ask: "declarations", offset }) as Promise<ScopedDeclarations | null>,
        close(document) {
            scripts.delete(document);
            dismissCallers(document);
            send({ document, close: true });
        },
        dispose() {
            scripts.clear();
            endWorker(({ resolve }) => resolve(null));
        },
    };
}
