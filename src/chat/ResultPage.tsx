import type { McpUiHostContext, McpUiStyles } from "@modelcontextprotocol/ext-apps/app-bridge";
import { useCallback, useEffect, useRef, useState, type ReactNode } from "react";
import { useAppStore } from "../stores/appStore.ts";
import { tell } from "../pieces/toasts.tsx";
import { callTool } from "./chatStore.ts";
import type { ToolCall } from "./conversation.ts";

/** The page that shows the result of each tool. */
const pages: Record<string, string> = { run_query: "query-results", read_table: "table-data", describe_table: "table-schema" };

export const isResultPage = (tool: string): boolean => Object.hasOwn(pages, tool);

/** The colour names that pages use, and ours. */
const colours = {
    "--color-text-primary": "--text",
    "--color-text-secondary": "--muted",
    "--color-text-tertiary": "--muted",
    "--color-background-primary": "--background",
    "--color-background-secondary": "--chrome",
    "--color-border-primary": "--line",
    "--color-ring-primary": "--accent",
};

function hostContext(): McpUiHostContext {
    const style = getComputedStyle(document.documentElement);
    const variables = Object.fromEntries(Object.entries(colours).map(([theirs, ours]) => [theirs, style.getPropertyValue(ours).trim()]));
    return {
        theme: useAppStore.getState().isDarkMode ? "dark" : "light",
        // The type requires every colour, but hosts may provide only some of them.
        styles: { variables: { ...variables, "--font-sans": style.fontFamily } as unknown as McpUiStyles },
    };
}

type Data = Record<string, unknown>;

/** What the user last saw of a result. It outlives the page, which is removed when it is out of sight. */
const seen = new WeakMap<NonNullable<ToolCall["result"]>, Data>();

/** Returns the new content of the page after more has been loaded: further rows of a table, or all rows of a query again. */
function withMore(data: Data, { skip }: Data, tool: string, input: Data, more: Data): Data {
    if (tool !== "read_table") {
        return more;
    }
    const [before, next] = [data.rows as unknown[], more.rows as unknown[]];
    // A page that has been closed may have asked for the same rows.
    return skip === Number(input.skip ?? 0) + before.length ? { ...more, rows: [...before, ...next] } : data;
}

interface FrameProps {
    call: ToolCall;
    chat: string;
    /** Called when more data arrives for a page that has been removed. */
    cameLate: () => void;
    setHeight: (height: number) => void;
}

function ResultFrame({ call, chat, cameLate, setHeight }: FrameProps): ReactNode {
    const frame = useRef<HTMLIFrameElement>(null);
    const { tool, input, result } = call;
    useEffect(() => {
        const data = (): Data => seen.get(result!) ?? result!.data!;
        let end: (() => void) | undefined;
        let isGone = false;
        void (async () => {
            const { openPageHost } = await import("./pageHost.ts");
            if (!isGone && frame.current) {
                end = await openPageHost(frame.current, `./apps/${pages[tool]}`, {
                    input,
                    data: data(),
                    context: hostContext,
                    async callTool(name, given) {
                        const more = await callTool(chat, name, given);
                        seen.set(result!, withMore(data(), given, tool, input, more));
                        if (isGone) {
                            cameLate();
                        }
                        return more;
                    },
                    resized: setHeight,
                });
            }
        })().catch((error: Error) => tell(`The result can't be shown: ${error.message}`, { failed: true }));
        return () => {
            isGone = true;
            end?.();
        };
    }, [tool, input, result, chat, cameLate, setHeight]);
    return <iframe ref={frame} className="result-page" title="Result" sandbox="allow-scripts" />;
}

/** A page within this distance (in pixels) is loaded before it comes into view. */
const near = 400;

/**
 * Shows a result as other programs do that use our tools: in a page that can communicate only with us. Each page takes several megabytes,
 * so it exists only while it is in view or close to it. The space that it takes stays reserved.
 */
export function ResultPage({ call, chat }: { call: ToolCall; chat: string }): ReactNode {
    const place = useRef<HTMLDivElement>(null);
    const [isNear, setNear] = useState(false);
    const [height, setHeight] = useState(0);
    const [late, setLate] = useState(0);
    const cameLate = useCallback(() => setLate((before) => before + 1), []);
    useEffect(() => {
        const observer = new IntersectionObserver((entries) => setNear(entries.at(-1)!.isIntersecting), { scrollMargin: `${near}px` });
        observer.observe(place.current!);
        return () => {
            observer.disconnect();
            // The chat is hidden now.
            setNear(false);
        };
    }, []);
    return (
        <div ref={place} className="result-place" style={{ height }}>
            {isNear && <ResultFrame key={late} {...{ call, chat, cameLate, setHeight }} />}
        </div>
    );
}
