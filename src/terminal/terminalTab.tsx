/*
 * Describes the terminal as a kind of tab: its first and restored state, what the strip shows, and
 * when closing needs a question. The state holds just the folder; the shell is found by the tab's
 * id, in the store and in the back end.
 */
import { lazy } from "react";
import { ask } from "../pieces/questions.tsx";
import { useWorkspaceStore } from "../stores/workspaceStore.ts";
import type { TabKind } from "../tabs/tabKind.ts";
import { terminalRequests, useTerminals } from "./terminalStore.ts";

export interface TerminalState {
    /** The folder in which the shell starts. Empty for the user's home folder. */
    folder: string;
}

const TerminalPage = lazy(() => import("./TerminalPage.tsx"));

export const terminalTab: TabKind<TerminalState> = {
    name: "Terminal",
    icon: "terminal",
    beginnings: [{ label: "Terminal", state: { folder: "" } }],
    // Anything without a folder, even null, becomes the empty folder.
    restore: (stored) => ({ folder: String((stored as Partial<TerminalState> | null)?.folder ?? "") }),
    useSigns(id, { folder }) {
        const title = useTerminals(({ terminals }) => terminals.get(id)?.title);
        // `||` also skips empty strings: the title is empty right after a shell starts, and the
        // folder may be.
        return { place: title || folder || "~" };
    },
    async mayClose(id) {
        if (!(await terminalRequests.isBusy(id))) {
            return true;
        }
        const { getTab } = useWorkspaceStore.getState();
        const choice = await ask({
            title: `Close ${getTab(id)?.name ?? "the terminal"} while something is running in it?`,
            text: "The running program will be ended.",
            stay: "Keep it open",
            choices: [{ id: "close", label: "End it and close", kind: "danger" }],
        });
        // Any other answer keeps the tab open.
        return choice === "close";
    },
    render: (props) => <TerminalPage {...props} />,
};
