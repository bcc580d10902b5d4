import { existsSync } from "node:fs";
import { join } from "node:path";
import type { Target } from "../backend/connections/savedConnection.ts";
import { createProcesses } from "../backend/processes/processes.ts";
import type { Exported, ExportForm, ResultsExportRequests } from "../backend/results-export/requests.ts";
import { createResultsExport } from "../backend/results-export/resultsExportIpc.ts";
import type { Entry, RunStatement, Selection, SessionRequests, SessionState, TextForm } from "../backend/sessions/requests.ts";
import { createSessions, type Sessions } from "../backend/sessions/sessions.ts";
import type { Handlers } from "../desktop/requests.ts";
import { builtApp } from "./setup.mjs";

const built = join(builtApp(), "backend/process.js");
/**
 * The built program if there is one, as in CI. Otherwise the sources, so that nobody has to build the app first, though each process then
 * takes a second to start.
 */
export const processProgram = existsSync(built) ? built : join(import.meta.dirname, "taskProgram.mjs");

interface Watched {
    state: SessionState;
    entries: Entry[];
}

/** The back end's sessions as the window sees them. */
export interface WatchedSessions {
    handlers: Handlers<SessionRequests>;
    /** The connection's id for each change to the structure of its database. */
    restructured: string[];
    open: Sessions["open"];
    explain: Sessions["explain"];
    /** Subscribes again, as the window does after a reload. */
    watchAnew: () => void;
    /** What the window has received about a tab's session. */
    seen: (owner: string) => Watched;
    /** Resolves when the window has received a state that fits. */
    until: (owner: string, fits: (watched: Watched) => boolean) => Promise<Watched>;
    /** Runs statements and waits until they have finished. */
    run: (owner: string, ...statements: (string | RunStatement)[]) => Promise<Watched>;
    /** The first rows of a result. */
    rows: (entry: Entry | undefined) => (string | null)[][];
    /** The text that copying a selection puts on the clipboard. */
    copy: (result: string, selection: Selection, form: TextForm, withNames?: boolean) => Promise<string>;
    exports: Handlers<ResultsExportRequests>;
    write: (result: string, file: string, as: ExportForm) => Promise<Exported>;
    end: () => Promise<void>;
}

/** Opens sessions with these connections. Their results are stored in the folder's `results`. */
export function openWatchedSessions(folder: string, connections: Record<string, Partial<Target["connection"]>>): WatchedSessions {
    const processes = createProcesses(processProgram);
    const restructured: string[] = [];
    const sessions = createSessions({
        processes,
        home: join(folder, "results"),
        targetOf: async (id) => ({ connection: { id, engine: "sqlite", name: id, tls: "off", ...connections[id] }, secrets: {} }),
        restructured: (connection) => restructured.push(connection),
    });
    const { handlers } = sessions;
    const exports = createResultsExport(processes, sessions.results);
    const known = new Map<string, Watched>();
    const waiting = new Set<() => void>();
    let gone = new AbortController();
    const watchAnew = (): void => {
        gone.abort();
        gone = new AbortController();
        known.clear();
        void handlers.watch.lasting({
            signal: gone.signal,
            async send({ owner, state, from, entries }) {
                known.set(owner, { state, entries: [...(known.get(owner)?.entries ?? []).slice(0, from), ...structuredClone(entries)] });
                waiting.forEach((look) => look());
            },
        });
    };
    watchAnew();
    const seen = (owner: string): Watched => known.get(owner)!;
    const until: WatchedSessions["until"] = (owner, fits) =>
        new Promise((resolve) => {
            const look = (): void => {
                if (known.has(owner) && fits(seen(owner))) {
                    waiting.delete(look);
                    resolve(seen(owner));
                }
            };
            waiting.add(look);
            look();
        });
    return {
        handlers,
        restructured,
        open: sessions.open,
        explain: sessions.explain,
        watchAnew,
        seen,
        until,
        async run(owner, ...statements) {
            await handlers.run(
                owner,
                statements.map((statement) => (typeof statement === "string" ? { text: statement } : statement)),
            );
            return until(owner, ({ state }) => state.run?.ms !== undefined);
        },
        rows(entry) {
            if (entry?.kind !== "result") {
                throw new Error(`Expected a result instead of ${JSON.stringify(entry)}`);
            }
            return (handlers.rows as SessionRequests["rows"])(entry.id, 0, entry.rows, 0, entry.columns.length - 1).rows;
        },
        async copy(result, selection, form, withNames = false) {
            let copied = "";
            const send = async (part: string): Promise<void> => {
                copied += part;
            };
            await handlers.text.lasting({ signal: gone.signal, send }, result, selection, form, withNames);
            return copied;
        },
        exports,
        write: async (result, file, as) => exports.write.lasting({ signal: gone.signal, send: async () => {} }, result, file, as, true),
        async end() {
            await sessions.end();
            await processes.end();
            gone.abort();
        },
    };
}
