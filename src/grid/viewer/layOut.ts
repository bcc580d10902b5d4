import { laidOut, type LayoutQuestion } from "./laidOut.ts";

/** Up to this length (characters), formatting takes a few milliseconds. */
const short = 200_000;

/** Formats a short text immediately, and a long one in a worker so that the window stays responsive. */
export function layOut(question: LayoutQuestion, signal: AbortSignal): string | Promise<string> {
    if (question.text.length <= short) {
        return laidOut(question);
    }
    const worker = new Worker(new URL("./layoutWorker.ts", import.meta.url), { type: "module", name: "layout" });
    const ended = new Promise<string>((resolve, reject) => {
        worker.addEventListener("message", ({ data }: MessageEvent<string>) => resolve(data));
        worker.addEventListener("error", ({ message }) => reject(new Error(`The text could not be formatted: ${message}`)));
        signal.addEventListener("abort", () => reject(signal.reason as Error));
        worker.postMessage(question);
    });
    return ended.finally(() => worker.terminate());
}
