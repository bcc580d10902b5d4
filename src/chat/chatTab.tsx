import { lazy } from "react";
import { useConnection } from "../connections/connectionStore.ts";
import type { TabKind } from "../tabs/tabKind.ts";
import { stopAnswer, useConversation } from "./chatStore.ts";
import { useWaiting } from "./waiting.ts";

export interface ChatState {
    /** What the conversation is about; the user may choose another at any time. */
    connection?: string;
    database?: string;
    /** What is typed and not sent yet. */
    draft: string;
}

const ChatPage = lazy(() => import("./ChatPage.tsx"));

export const chatTab: TabKind<ChatState> = {
    name: "Chat",
    icon: "chat",
    beginnings: [{ label: "Chat with the assistant", state: { draft: "" } }],
    next: ({ connection, database }) => ({ connection, database, draft: "" }),
    restore(stored) {
        const { connection, database, draft } = (stored ?? {}) as Partial<Record<keyof ChatState, unknown>>;
        return {
            ...(typeof connection === "string" && { connection }),
            ...(typeof database === "string" && { database }),
            draft: typeof draft === "string" ? draft : "",
        };
    },
    useSigns(id, { connection }) {
        const on = useConnection(connection);
        const conversation = useConversation(id);
        const isWaiting = useWaiting(id).length > 0;
        return {
            engine: on?.engine,
            place: on?.name ?? "Assistant",
            mark: isWaiting ? "waiting" : conversation?.isAnswering ? "running" : undefined,
        };
    },
    commands: {
        stopAnswer: { label: "Stop the assistant", keys: ["Alt+Break", "Escape"], keysIn: ".chat-page", run: stopAnswer },
    },
    render: (props) => <ChatPage {...props} />,
};
