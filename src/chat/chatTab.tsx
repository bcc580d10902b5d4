/*
 * Describes the chat as a kind of tab: its saved state, its signs in the tab strip, its command
 * and its question before closing. The tab's state holds only the connection, database and draft,
 * while the conversation itself comes from the chat store by the tab's id.
 */
import { lazy } from "react";
import { useConnection } from "../connections/connectionStore.ts";
import { ask } from "../pieces/questions.tsx";
import type { TabKind } from "../tabs/tabKind.ts";
import { isAnswering, stopAnswer, useConversation } from "./chatStore.ts";
import { useWaiting } from "./waiting.ts";

export interface ChatState {
    /** The connection that the conversation is about. The user can choose another one at any time. */
    connection?: string;
    database?: string;
    /** The text that is typed but not sent yet. */
    draft: string;
}

const ChatPage = lazy(() => import("./ChatPage.tsx"));

export const chatTab: TabKind<ChatState> = {
    name: "Chat",
    icon: "chat",
    // A chat is opened for the connection of the active tab.
    beginnings: [],
    // Accepts anything that was stored. A value of the wrong type is left out, so { connection: 5,
    // draft: "a" } becomes { draft: "a" }, and null gives an empty draft.
    restore(stored) {
        const { connection, database, draft } = (stored ?? {}) as Partial<Record<keyof ChatState, unknown>>;
        return {
            ...(typeof connection === "string" && { connection }),
            ...(typeof database === "string" && { database }),
            draft: typeof draft === "string" ? draft : "",
        };
    },
    // Waiting is checked before answering, because an agent that waits for the user is still
    // answering.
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
        // Nothing is stopped here. The chat store stops the agent once the tab is closed.
        return choice === "close";
    },
    render: (props) => <ChatPage {...props} />,
};
