import type { Channels, Lasting } from "../../desktop/requests.ts";
import type { ConnectionSecrets, SavedConnection } from "../connections/savedConnection.ts";
import type { Diagnosis, StepReport } from "./connectionDiagnosticsServiceTypes.ts";

export interface ConnectionDiagnosticsRequests {
    /** Tries a connection as it stands in the form. Secrets that aren't given are those that are kept for it. */
    test: (
        connection: SavedConnection,
        secrets: ConnectionSecrets,
        /** The fingerprint of an SSH server's key that the user has approved, and whether the assistant's own login is tried. */
        how: { trustedHostKey?: string; isAssistant?: boolean },
    ) => Lasting<StepReport, Diagnosis>;
}

export const CONNECTION_DIAGNOSTICS_CHANNELS = {
    test: "connectionDiagnostics:test",
} as const satisfies Channels<ConnectionDiagnosticsRequests>;
