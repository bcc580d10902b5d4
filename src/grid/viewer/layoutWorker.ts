import { laidOut, type LayoutQuestion } from "./laidOut.ts";

self.addEventListener("message", ({ data }: MessageEvent<LayoutQuestion>) => {
    // oxlint-disable-next-line unicorn/require-post-message-target-origin -- that is for windows
    self.postMessage(laidOut(data));
});
