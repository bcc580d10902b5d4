import type { LayoutQuestion } from "./layoutWorker.ts";

/** Lays a text out beside the window's own work, however long it is. */
export function layOut(question: LayoutQuestion, signal: AbortSignal): Promise<string> {
    const worker = new Worker(new URL("./layoutWorker.ts", import.meta.url), { type: "module", name: "layout" });
    const ended = new Promise<string>((resolve, reject) => {
        worker.addEventListener("message", ({ data }: MessageEvent<string>) => resolve(data));
        worker.addEventListener("error", ({ message }) => reject(new Error(`The text could not be laid out: ${message}`)));
        signal.addEventListener("abort", () => reject(signal.reason as Error));
        // oxlint-disable-next-line unicorn/require-post-message-target-origin -- that is for windows
        worker.postMessage(question);
    });
    return ended.finally(() => worker.terminate());
}
