import type { Ipc } from "../../desktop/ipc.ts";
import { askCatalog, type AskRows } from "../catalogQuery.ts";
import { createKeptSessions } from "../sessions/keptSessions.ts";
import type { DebuggedProgram } from "./debuggedProgram.ts";
import { runDebugged, type DebugSurroundings } from "./debugRun.ts";
import type { OracleDebuggerRequests } from "./ipcTypes.ts";
import { ORACLE_DEBUGGER_CHANNELS } from "./requests.ts";
import { readUnitSource, unitQueries } from "./unitQueries.ts";

/** Texts are read when somebody opens a program; their session goes after this time (ms). */
const idleTime = 60_000;
/** In milliseconds, for a question to the catalog. */
const patience = 30_000;

export function registerOracleDebuggerIpcHandlers(ipc: Pick<Ipc, "handle">, surroundings: DebugSurroundings): void {
    const sessions = createKeptSessions(idleTime);
    const programs = new Map<string, DebuggedProgram>();

    // A connection that was changed may lead to another database.
    const ask = async <Answer>(connection: string, question: (ask: AskRows) => Promise<Answer>): Promise<Answer> =>
        sessions.within(
            JSON.stringify((await surroundings.targetOf(connection)).connection),
            () => surroundings.open(connection),
            (session) => question((statement) => session.rows(statement, { signal: AbortSignal.timeout(patience) })),
        );
    function programOf(run: string): DebuggedProgram {
        const program = programs.get(run);
        if (!program) {
            throw new Error("Nothing is being debugged here any more.");
        }
        return program;
    }

    ipc.handle<OracleDebuggerRequests>(ORACLE_DEBUGGER_CHANNELS, {
        units: (connection) => ask(connection, (rows) => askCatalog(rows, unitQueries.units)),
        source: (connection, unit) => ask(connection, (rows) => readUnitSource(rows, unit)),
        debug: {
            async lasting(call, run, start) {
                try {
                    return await runDebugged(surroundings, start, call, (program) => programs.set(run, program));
                } finally {
                    programs.delete(run);
                }
            },
        },
        go: (run, step) => programOf(run).go(step),
        setBreakpoints: async (run, breakpoints) => programs.get(run)?.setBreakpoints(breakpoints),
        variables: (run, frame) => programOf(run).variables(frame),
        parts: (run, parts, from) => programOf(run).parts(parts, from),
        change: (run, frame, place, value) => programOf(run).change(frame, place, value),
    });
}
