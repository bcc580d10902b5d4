import { reindentJson } from "./reindentJson.ts";
import { reindentXml } from "./reindentXml.ts";

export interface LayoutQuestion {
    form: "json" | "xml";
    text: string;
}

self.addEventListener("message", ({ data: { form, text } }: MessageEvent<LayoutQuestion>) => {
    // oxlint-disable-next-line unicorn/require-post-message-target-origin -- that is for windows
    self.postMessage(form === "json" ? reindentJson(text) : reindentXml(text));
});
