import type { Channels, Lasting } from "../../desktop/requests.ts";
import type { ConnectionSecrets, SavedConnection } from "../connections/savedConnection.ts";
import type { Diagnosis, StepReport } from "./connectionDiagnosticsServiceTypes.ts";

export interface ConnectionDiagnosticsRequests {
    /** Tests a connection with the current values of the form. For secrets that aren't given, the stored ones are used. */
    test: (
        connection: SavedConnection,
        secrets: ConnectionSecrets,
        /** The fingerprint of an SSH server's key that the user has approved, and whether to test the assistant's own login. */
        how: { trustedHostKey?: string; isAssistant?: boolean },
    ) => Lasting<StepReport, Diagnosis>;
}

export const CONNECTION_DIAGNOSTICS_CHANNELS = {
    test: "connectionDiagnostics:test",
} as const satisfies Channels<ConnectionDiagnosticsRequests>;
