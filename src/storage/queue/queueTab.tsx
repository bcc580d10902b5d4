import { lazy } from "react";
import { useStorageAccount } from "../storageAccounts.ts";
import { activateTab, openTab, setTabSubject, useWorkspaceStore } from "../../stores/workspaceStore.ts";
import type { TabKind } from "../../tabs/tabKind.ts";
import { addMessage, clearQueue, takeFirst } from "./queueChanges.tsx";
import { messagesOf, readQueue, type QueuePlace } from "./queueMessages.ts";

export interface QueueTabState extends QueuePlace {
    /** The id of a message. */
    chosen?: string;
}

const kind = "queue";

/** Shows a queue's messages, or goes to the tab that does so already. */
export function openQueue(account: string, queue: string): void {
    const open = useWorkspaceStore.getState().tabs.find((tab) => {
        const state = tab.state as QueueTabState;
        return tab.kind === kind && state.account === account && state.queue === queue;
    });
    if (open) {
        activateTab(open.id);
    } else {
        setTabSubject(openTab(kind, "Queue", { account, queue }), queue);
    }
}

const QueuePage = lazy(() => import("./QueuePage.tsx"));
const hasMessages = (_: string, state: QueueTabState): boolean => (messagesOf(state)?.messages.length ?? 0) > 0;

export const queueTab: TabKind<QueueTabState> = {
    name: "Queue",
    icon: "index",
    // It begins from a storage account.
    beginnings: [],
    restore(stored) {
        const { account, queue, chosen } = (stored ?? {}) as Partial<Record<keyof QueueTabState, unknown>>;
        return {
            account: typeof account === "string" ? account : "",
            queue: typeof queue === "string" ? queue : "",
            ...(typeof chosen === "string" && { chosen }),
        };
    },
    useSigns: (_, { account }) => ({ engine: "azure", place: useStorageAccount(account)?.name ?? "its account is gone" }),
    commands: {
        readQueue: { label: "Look at the queue again", keys: ["F5"], run: (_, state) => void readQueue(state) },
        addMessage: { label: "Add a message…", run: (_, state) => void addMessage(state) },
        takeFirst: { label: "Take the first message out…", applies: hasMessages, run: (_, state) => void takeFirst(state) },
        clearQueue: { label: "Clear the queue…", applies: hasMessages, run: (_, state) => void clearQueue(state) },
    },
    render: (props) => <QueuePage {...props} />,
};
