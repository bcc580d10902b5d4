import type { Ipc } from "../../desktop/ipc.ts";
import { askCatalog, type AskRows } from "../catalogQuery.ts";
import { createKeptSessions } from "../sessions/keptSessions.ts";
import { inDatabase } from "../sessions/ownedSession.ts";
import type { DebuggedProgram } from "./debuggedProgram.ts";
import { runDebugged, type DebugSurroundings } from "./debugRun.ts";
import type { OracleDebuggerRequests } from "./ipcTypes.ts";
import type { Breakpoint } from "./ipcTypesSession.ts";
import { ORACLE_DEBUGGER_CHANNELS } from "./requests.ts";
import { readUnitSource, unitQueries } from "./unitQueries.ts";

/** How long (ms) the session for reading texts stays open. Texts are only read when a program is opened. */
const idleTime = 60_000;
/** The time limit (ms) for a query on the catalog. */
const patience = 30_000;

export function registerOracleDebuggerIpcHandlers(ipc: Pick<Ipc, "handle">, surroundings: DebugSurroundings): void {
    const sessions = createKeptSessions(idleTime);
    interface Run {
        /** Missing until the database has called back. */
        program?: DebuggedProgram;
        /** The current breakpoints, if the user has changed them since the start. */
        breakpoints?: Breakpoint[];
    }
    const runs = new Map<string, Run>();

    // An edited connection may lead to another database.
    const ask = async <Answer>(
        connection: string,
        database: string | undefined,
        question: (ask: AskRows) => Promise<Answer>,
    ): Promise<Answer> =>
        sessions.within(
            JSON.stringify(inDatabase(await surroundings.targetOf(connection), database).connection),
            () => surroundings.open(connection, database),
            (session) => question((statement) => session.rows(statement, { signal: AbortSignal.timeout(patience) })),
        );
    function programOf(run: string): DebuggedProgram {
        const program = runs.get(run)?.program;
        if (!program) {
            throw new Error("Nothing is being debugged here any more.");
        }
        return program;
    }

    ipc.handle<OracleDebuggerRequests>(ORACLE_DEBUGGER_CHANNELS, {
        units: (connection, database) => ask(connection, database, (rows) => askCatalog(rows, unitQueries.units)),
        source: (connection, unit) => ask(connection, unit.owner, (rows) => readUnitSource(rows, unit)),
        debug: {
            async lasting(call, run, start) {
                const own: Run = {};
                runs.set(run, own);
                try {
                    return await runDebugged(surroundings, start, call, async (program) => {
                        own.program = program;
                        if (own.breakpoints) {
                            await program.setBreakpoints(own.breakpoints);
                        }
                    });
                } finally {
                    // After a reload of the window, the next run of the same tab may already have begun.
                    if (runs.get(run) === own) {
                        runs.delete(run);
                    }
                }
            },
        },
        go: (run, step) => programOf(run).go(step),
        async setBreakpoints(run, breakpoints) {
            const own = runs.get(run);
            if (own) {
                own.breakpoints = breakpoints;
                await own.program?.setBreakpoints(breakpoints);
            }
        },
        variables: (run, stop, frame) => programOf(run).variables(stop, frame),
        parts: (run, stop, parts, from) => programOf(run).parts(stop, parts, from),
        change: (run, stop, frame, place, value) => programOf(run).change(stop, frame, place, value),
    });
}
