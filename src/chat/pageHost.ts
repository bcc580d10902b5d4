import { AppBridge, PostMessageTransport, type McpUiHostContext } from "@modelcontextprotocol/ext-apps/app-bridge";
import { config } from "zod";
import { useAppStore } from "../stores/appStore.ts";

// The window's security policy doesn't allow code to be created from texts.
config({ jitless: true });

interface PageWork {
    /** The tool's input and its result. */
    input: Record<string, unknown>;
    data: Record<string, unknown>;
    /** Returns the current theme and its colours. */
    context: () => McpUiHostContext;
    callTool: (tool: string, given: Record<string, unknown>) => Promise<Record<string, unknown>>;
    resized: (height: number) => void;
}

/** Communicates with the tool's page in the frame. Returns a function that ends the communication. */
export async function openPageHost(
    frame: HTMLIFrameElement,
    address: string,
    { input, data, context, callTool, resized }: PageWork,
): Promise<() => void> {
    const bridge = new AppBridge(null, { name: "Pelquin", version: "1" }, { serverTools: {} }, { hostContext: context() });
    bridge.oncalltool = async ({ name, arguments: given = {} }) => {
        try {
            return { content: [], structuredContent: await callTool(name, given) };
        } catch (error) {
            return { content: [{ type: "text", text: (error as Error).message }], isError: true };
        }
    };
    bridge.addEventListener("sizechange", ({ height }) => height !== undefined && resized(height));
    bridge.addEventListener("initialized", () => {
        void bridge.sendToolInput({ arguments: input });
        void bridge.sendToolResult({ content: [], structuredContent: data });
    });
    await bridge.connect(new PostMessageTransport(frame.contentWindow!, frame.contentWindow!));
    frame.src = address;
    const stop = useAppStore.subscribe(() => bridge.setHostContext(context()));
    return () => {
        stop();
        void bridge.close();
    };
}
