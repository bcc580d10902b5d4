import type { WrittenPlan } from "./planDocument.ts";
import { readWritten } from "./readWritten.ts";

self.addEventListener("message", ({ data }: MessageEvent<WrittenPlan[]>) => {
    // oxlint-disable-next-line unicorn/require-post-message-target-origin -- that is for windows
    self.postMessage(readWritten(data));
});
