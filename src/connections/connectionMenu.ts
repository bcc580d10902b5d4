import type { SavedConnection } from "../../backend/connections/savedConnection.ts";
import { sampleShopId } from "../../backend/sample-shop/requests.ts";
import { openChat } from "../chat/openChat.ts";
import { openExport } from "../connection-transfer/transferDialogs.ts";
import type { MenuEntries } from "../pieces/menus.tsx";
import { ask } from "../pieces/questions.tsx";
import { tell } from "../pieces/toasts.tsx";
import { sampleShop } from "../sample-shop/firstLook.ts";
import { activateTab, openTab, useWorkspaceStore, type Tab } from "../stores/workspaceStore.ts";
import { newDraft, type ConnectionDraft, type ConnectionFormState } from "./connectionDraft.ts";
import { openScriptOn } from "./connectionForms.ts";
import { connectionOf, connectionRequests } from "./connectionStore.ts";

/** Opens the connection's form, or activates it if it is already open. */
export function openForm(draft: ConnectionDraft = newDraft("pgsql")): void {
    const isOpen = ({ kind, state }: Tab): boolean => kind === "connection" && (state as ConnectionFormState).draft.id === draft.id;
    const open = useWorkspaceStore.getState().tabs.find(isOpen);
    if (open) {
        activateTab(open.id);
    } else {
        openTab("connection", "Connection", { draft, base: connectionOf(draft.id) } satisfies ConnectionFormState);
    }
}

const told = async (work: Promise<unknown>, done: string, failed: string): Promise<void> => {
    try {
        await work;
        tell(done);
    } catch (error) {
        tell(`${failed}: ${(error as Error).message}`, { failed: true });
    }
};

export async function removeConnection({ id, name, hasPassword }: SavedConnection): Promise<void> {
    const choice = await ask({
        title: `Remove ${name} from the list?`,
        text: `Nothing changes on the server.${hasPassword ? " Its saved password will be deleted." : ""}`,
        stay: "Keep it",
        choices: [{ id: "remove", label: `Remove ${name}`, kind: "danger" }],
    });
    if (choice) {
        await told(connectionRequests.remove(id), `${name} removed.`, `${name} could not be removed`);
    }
}

async function renewSample(): Promise<void> {
    const choice = await ask({
        title: "Reset the sample shop?",
        text: "Everything you changed or added there will be lost.",
        stay: "Keep it",
        choices: [{ id: "renew", label: "Reset it", kind: "danger" }],
    });
    if (choice) {
        await told(sampleShop.renew(), "The sample shop has been reset.", "The sample shop could not be reset");
    }
}

/** A copy has no password, since secrets are never sent to the window, and isn't open to the assistant. */
const copyOf = (connection: SavedConnection): ConnectionDraft => ({
    ...connection,
    id: crypto.randomUUID(),
    name: `${connection.name} (copy)`,
    hasPassword: undefined,
    assistant: undefined,
    assistantUser: undefined,
    hasAssistantPassword: undefined,
});

/** The menu of a saved connection. */
export const connectionMenu = (connection: SavedConnection): MenuEntries => [
    { label: "New script", icon: "script", keys: "Enter", run: () => openScriptOn(connection) },
    { label: "Ask the assistant about it", icon: "chat", run: () => openChat({ connection }) },
    null,
    { label: "Edit the connection…", icon: "edit", keys: "F2", run: () => openForm(connection) },
    { label: "Copy the connection…", icon: "copy", run: () => openForm(copyOf(connection)) },
    connection.id !== sampleShopId && { label: "Export the connection…", icon: "export", run: () => openExport([connection]) },
    connection.id === sampleShopId && { label: "Reset it…", icon: "refresh", run: () => void renewSample() },
    null,
    { label: `Remove ${connection.name}…`, icon: "delete", keys: "Del", run: () => void removeConnection(connection) },
];
