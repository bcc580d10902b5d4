import type { ReactNode } from "react";
import { connectionOf } from "../connections/connectionStore.ts";
import { openScript } from "../objectTree/openObject.ts";
import { useWorkspaceStore } from "../stores/workspaceStore.ts";
import type { ChatState } from "./chatTab.tsx";

/** Puts SQL into a script on the connection that it was written for, or on the chat's own if that isn't known. */
export function putIntoScript(chat: string, sql: string, on?: { connection?: unknown; database?: unknown }): void {
    const state = useWorkspaceStore.getState().getTab(chat)!.state as ChatState;
    const named = typeof on?.connection === "string" ? connectionOf(on.connection) : undefined;
    const connection = named ?? connectionOf(state.connection);
    const database = named ? on!.database : state.database;
    if (connection) {
        openScript({ connection, database: typeof database === "string" ? database : undefined }, sql);
    }
}

/** A box with code. If the chat's id is given, the code is SQL and can be put into a script. */
export function SqlBox({ text, chat }: { text: string; chat?: string }): ReactNode {
    return (
        <div className="chat-code">
            <pre className="sql-box">{text}</pre>
            {chat !== undefined && (
                <button type="button" className="quiet-button" onClick={() => putIntoScript(chat, text)}>
                    Open in a script
                </button>
            )}
        </div>
    );
}
