import type { SavedConnection } from "../../backend/connections/savedConnection.ts";
import { openTab } from "../stores/workspaceStore.ts";
import type { ChatState } from "./chatTab.tsx";

/** Opens a new conversation, about a connection if one is given. */
export function openChat(place?: { connection: SavedConnection; database?: string }): void {
    openTab("chat", "Chat", { connection: place?.connection.id, database: place?.database, draft: "" } satisfies ChatState);
}
