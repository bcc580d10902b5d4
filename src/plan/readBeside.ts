import type { PlanReading, WrittenPlan } from "./planDocument.ts";

/** Up to this length (characters) it takes a few milliseconds. */
const short = 200_000;
/** In milliseconds. The largest plan takes a few seconds. */
const patience = 30_000;

/** Reads short plans at once, and long ones beside the window's own work. */
export async function readBeside(plans: WrittenPlan[]): Promise<PlanReading> {
    if (plans.reduce((sum, { raw }) => sum + raw.length, 0) <= short) {
        const { readWritten } = await import("./readWritten.ts");
        return readWritten(plans);
    }
    const worker = new Worker(new URL("./planWorker.ts", import.meta.url), { type: "module", name: "plan" });
    const read = new Promise<PlanReading>((resolve) => {
        worker.addEventListener("message", ({ data }: MessageEvent<PlanReading>) => resolve(data));
        worker.addEventListener("error", ({ message }) =>
            resolve({ refusal: `The plan could not be read: ${message || "no memory left"}.` }),
        );
        setTimeout(resolve, patience, { refusal: `Reading the plan took more than ${patience / 1000} s. It can be read as a text.` });
        worker.postMessage(plans);
    });
    return read.finally(() => worker.terminate());
}
