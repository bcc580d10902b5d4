/*
 * Answers the window's request to test a connection by running the "diagnosis" job in a separate
 * process, passing on its step reports and the signal that can stop it.
 */
import type { Ipc } from "../../desktop/ipc.ts";
import type { ConnectionStore } from "../connections/connectionStore.ts";
import { readingTarget } from "../mcp-server/readingTarget.ts";
import { doJob } from "../processes/job.ts";
import type { Processes } from "../processes/processes.ts";
import { CONNECTION_DIAGNOSTICS_CHANNELS, type ConnectionDiagnosticsRequests } from "./requests.ts";

export function registerConnectionDiagnosticsIpcHandlers(ipc: Ipc, { targetOf }: ConnectionStore, processes: Processes): void {
    ipc.handle<ConnectionDiagnosticsRequests>(CONNECTION_DIAGNOSTICS_CHANNELS, {
        test: {
            async lasting({ signal, send }, connection, secrets, { trustedHostKey, isAssistant }) {
                const target = await targetOf(connection, secrets);
                // The approved fingerprint is added last, so it also applies when readingTarget
                // has replaced the target.
                const tried = { ...(isAssistant ? readingTarget(target) : target), trustedHostKey };
                return doJob(processes, "diagnosis", tried, signal, (step) => void send(step));
            },
        },
    });
}
