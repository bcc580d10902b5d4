/*
 * Defines the tab that shows one queue: how its stored state is restored, which signs it has, and
 * which commands it offers. The state holds the account and the queue, so the commands pass it on
 * directly as the place to read or change. Whether a command applies depends on the last reading
 * of that queue.
 */
import { lazy } from "react";
import { useStorageAccount } from "../storageAccounts.ts";
import type { TabKind } from "../../tabs/tabKind.ts";
import { addMessage, clearQueue, takeFirst } from "./queueChanges.tsx";
import type { QueueTabState } from "./openQueue.ts";
import { messagesOf, readQueue } from "./queueMessages.ts";

const QueuePage = lazy(() => import("./QueuePage.tsx"));
/**
 * Looks at the messages that were read, not at the count: with a count of 3 and an empty list, the
 * queue can be cleared, but there is no first message to take out.
 */
const hasMessages = (_: string, state: QueueTabState): boolean => (messagesOf(state)?.messages.length ?? 0) > 0;
/** Also true if all messages are hidden because programs have taken them. */
const isFilled = (_: string, state: QueueTabState): boolean => (messagesOf(state)?.count ?? 0) > 0;

export const queueTab: TabKind<QueueTabState> = {
    name: "Queue",
    icon: "index",
    // Opened from a storage account.
    beginnings: [],
    // Stored state can have any shape, so each value is checked. A missing account or queue
    // becomes an empty string, and `chosen` is left out entirely unless it is a string.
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
        readQueue: { label: "Refresh the queue", keys: ["F5"], run: (_, state) => void readQueue(state) },
        addMessage: { label: "Add a message…", run: (_, state) => void addMessage(state) },
        takeFirst: { label: "Take the first message out…", applies: hasMessages, run: (_, state) => void takeFirst(state) },
        clearQueue: { label: "Clear the queue…", applies: isFilled, run: (_, state) => void clearQueue(state) },
    },
    render: (props) => <QueuePage {...props} />,
};
