/*
 * Connects the terminal requests to one child process per terminal. `open` lasts as long as that
 * process: it admits the terminal to the MCP server, starts the process, passes its output on and
 * cleans up at the end. The other requests find the process by the terminal's id in a shared map
 * and send it orders. Without an entry they do nothing, or answer false.
 */
import type { Ipc } from "../../desktop/ipc.ts";
import { OpenQuestions } from "../../desktop/openQuestions.ts";
import type { ConnectionStore } from "../connections/connectionStore.ts";
import type { McpServerControl } from "../mcpServerIpc.ts";
import type { Processes, TaskProcess } from "../processes/processes.ts";
import { TERMINAL_CHANNELS, type TerminalRequests } from "./requests.ts";
import type { TerminalOrder } from "./terminalTask.ts";
import { buildAiWelcomeBanner } from "./welcomeBanner.ts";

/**
 * The questions belong to one process, so its end fails only those that were put to it, even if
 * the id is in use again.
 */
interface OpenTerminal {
    process: TaskProcess<TerminalOrder>;
    questions: OpenQuestions;
}

interface Surroundings {
    processes: Processes;
    mcpServer: Pick<McpServerControl, "admit">;
    connections: Pick<ConnectionStore, "state">;
}

export function registerTerminalIpcHandlers(ipc: Ipc, { processes, mcpServer, connections }: Surroundings): void {
    const terminals = new Map<string, OpenTerminal>();

    ipc.handle<TerminalRequests>(TERMINAL_CHANNELS, {
        open: {
            async lasting({ signal, send }, id, size, folder) {
                // Any program in the terminal can read the token, so the token expires when the terminal closes.
                const { connections: saved } = await connections.state();
                const admitted = await mcpServer.admit({ client: "Terminal", session: id });
                if (signal.aborted) {
                    // The window was closed in the meantime, so nothing would close the terminal.
                    admitted?.end();
                    signal.throwIfAborted();
                }
                // Connections without assistant access are dropped here, so the banner doesn't
                // name them.
                const open = saved.flatMap(({ name, assistant, readOnly }) => (assistant ? [{ name, assistant, readOnly }] : []));
                // Stays undefined until the process reports the end of its shell. That
                // distinguishes a shell that ended, even with code 0, from a process that died
                // without a report.
                let exitCode: number | undefined;
                const questions = new OpenQuestions();
                const child = processes.start("terminal", (report) => {
                    if ("written" in report) {
                        void send(report.written);
                    } else if ("ended" in report) {
                        exitCode = report.ended;
                    } else {
                        questions.take({ id: report.question, answer: report.isBusy });
                    }
                });
                terminals.set(id, { process: child, questions });
                const close = (): void => child.order({ do: "close" });
                // Nothing is awaited between the check of `signal.aborted` and this line, so an
                // abort can't slip through before the listener is there.
                signal.addEventListener("abort", close);
                try {
                    // Sent before the order to open the shell, so that the banner comes before the
                    // shell's own output.
                    await send(Buffer.from(buildAiWelcomeBanner({ address: admitted?.address, connections: open })));
                    // If the terminal wasn't admitted, the shell still opens, just without these
                    // variables.
                    const environment: Record<string, string> = admitted
                        ? { PELQUIN_MCP_URL: admitted.address, PELQUIN_MCP_TOKEN: admitted.token }
                        : {};
                    child.order({ do: "open", size, folder, environment });
                    const how = await child.ended;
                    if (exitCode === undefined) {
                        throw new Error(`The terminal's process ended unexpectedly: ${how}.`);
                    }
                    return { exitCode };
                } finally {
                    signal.removeEventListener("abort", close);
                    admitted?.end();
                    // The tab may have been reopened before this shell ended.
                    if (terminals.get(id)?.process === child) {
                        terminals.delete(id);
                    }
                    // Questions that are still open would otherwise wait forever. `isBusy` turns
                    // this error into false.
                    questions.fail(new Error("The terminal has ended."));
                }
            },
        },
        type: (id, text) => terminals.get(id)?.process.order({ do: "type", text }),
        resize: (id, size) => terminals.get(id)?.process.order({ do: "resize", size }),
        // The process pauses its shell when over 512 KiB are unconfirmed and resumes it below 256
        // KiB. Without these orders, a paused shell would stay paused.
        taken: (id, bytes) => terminals.get(id)?.process.order({ do: "taken", bytes }),
        isBusy(id) {
            const terminal = terminals.get(id);
            if (!terminal) {
                return false;
            }
            // The question's id travels with the order and comes back in the report, so several
            // questions can be open at once.
            const question = terminal.questions.add<boolean>();
            terminal.process.order({ do: "isBusy", question: question.id });
            return question.answer.catch(() => false);
        },
    });
}
