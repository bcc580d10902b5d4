/*
 * Answers each message of plans with their reading, posted back.
 */
import type { WrittenPlan } from "./planDocument.ts";
import { readWritten } from "./readWritten.ts";

self.addEventListener("message", ({ data }: MessageEvent<WrittenPlan[]>) => {
    self.postMessage(readWritten(data));
});
