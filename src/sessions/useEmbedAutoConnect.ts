import { useEffect } from "react";
import { connectSession, sessionOf } from "./sessionStore.ts";

/** Connects a tab that opens with its connection chosen. It does so once: a session that is lost waits for the user. */
export function useEmbedAutoConnect(tabId: string, connection: string | undefined, database?: string): void {
    useEffect(() => {
        if (connection !== undefined && sessionOf(tabId).state.phase === "none") {
            void connectSession(tabId, connection, database);
        }
    }, [tabId, connection, database]);
}
