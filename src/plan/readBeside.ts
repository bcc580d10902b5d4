import type { PlanReading, WrittenPlan } from "./planDocument.ts";

/** Plans up to this length (characters) are read within a few milliseconds. */
const short = 200_000;
/** In milliseconds. Reading the largest plan takes a few seconds. */
const patience = 30_000;

/** Reads short plans immediately, and long ones in a worker, so that the window stays responsive. */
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
        setTimeout(resolve, patience, { refusal: `Reading the plan took more than ${patience / 1000} s. You can read it as text.` });
        worker.postMessage(plans);
    });
    return read.finally(() => worker.terminate());
}
