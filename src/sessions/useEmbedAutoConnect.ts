import { useEffect } from "react";
import { connectSession, sessionOf } from "./sessionStore.ts";

/**
 * Connects a tab that opens with a connection already chosen. This happens only once: if the session is lost, the user has to reconnect.
 */
export function useEmbedAutoConnect(tabId: string, connection: string | undefined, database?: string): void {
    useEffect(() => {
        if (connection !== undefined && sessionOf(tabId).state.phase === "none") {
            void connectSession(tabId, connection, database);
        }
    }, [tabId, connection, database]);
}
