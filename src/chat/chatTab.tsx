import { lazy } from "react";
import { useConnection } from "../connections/connectionStore.ts";
import { ask } from "../pieces/questions.tsx";
import type { TabKind } from "../tabs/tabKind.ts";
import { isAnswering, stopAnswer, useConversation } from "./chatStore.ts";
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
    // It begins from the connection of the tab in front.
    beginnings: [],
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
        stopAnswer: { label: "Stop the assistant", keys: ["Alt+Break"], applies: isAnswering, run: stopAnswer },
    },
    async mayClose(id) {
        if (!isAnswering(id)) {
            return true;
        }
        const choice = await ask({
            title: "Close the chat while the assistant works?",
            text: "It will be stopped. What it has said so far is kept, and you can reopen the tab.",
            stay: "Keep it open",
            choices: [{ id: "close", label: "Stop it and close", kind: "next" }],
        });
        return choice === "close";
    },
    render: (props) => <ChatPage {...props} />,
};
