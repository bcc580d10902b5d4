import { activateTab, openTab, setTabSubject, useWorkspaceStore } from "../../stores/workspaceStore.ts";
import type { QueuePlace } from "./queueMessages.ts";

export interface QueueTabState extends QueuePlace {
    /** The id of the selected message. */
    chosen?: string;
}

const kind = "queue";

/** Shows a queue's messages, in an existing tab if there is one. */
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
