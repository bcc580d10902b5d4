import type { Ipc } from "../../desktop/ipc.ts";
import type { ConnectionStore } from "../connections/connectionStore.ts";
import type { Processes } from "../processes/processes.ts";
import type { Diagnosis } from "./connectionDiagnosticsServiceTypes.ts";
import { CONNECTION_DIAGNOSTICS_CHANNELS, type ConnectionDiagnosticsRequests } from "./requests.ts";

export function registerConnectionDiagnosticsIpcHandlers(ipc: Ipc, { targetOf }: ConnectionStore, processes: Processes): void {
    ipc.handle<ConnectionDiagnosticsRequests>(CONNECTION_DIAGNOSTICS_CHANNELS, {
        test: {
            async lasting({ signal, send }, connection, secrets, trustedHostKey) {
                const target = { ...(await targetOf(connection, secrets)), trustedHostKey };
                let diagnosis: Diagnosis | undefined;
                const test = processes.start("diagnosis", (report) => {
                    if ("step" in report) {
                        void send(report);
                    } else {
                        diagnosis = report;
                    }
                });
                signal.addEventListener("abort", test.kill);
                test.order(target);
                const why = await test.ended;
                if (!diagnosis) {
                    throw new Error(signal.aborted ? "The test was cancelled." : `The test ended unexpectedly: ${why}.`);
                }
                return diagnosis;
            },
        },
    });
}
