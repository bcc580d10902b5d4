/*
 * Formats each text posted to this worker and posts the result back.
 */
import { laidOut, type LayoutQuestion } from "./laidOut.ts";

self.addEventListener("message", ({ data }: MessageEvent<LayoutQuestion>) => {
    self.postMessage(laidOut(data));
});
