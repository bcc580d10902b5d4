import { setTimeout as wait } from "node:timers/promises";
import { explainedFailure } from "../connections/refusals.ts";
import type { Target } from "../connections/savedConnection.ts";
import type { Handlers } from "../../desktop/requests.ts";
import type { Processes } from "../processes/processes.ts";
import { openResultsFolder, type ResultsFolder } from "../result-cache/resultsFolder.ts";
import { createResultStore, type ResultStore } from "../result-cache/resultStore.ts";
import { whatIsLost } from "./lostSession.ts";
import { openBackendSession, type BackendSession } from "./backendSession.ts";
import { packValues } from "./packedValues.ts";
import { inDatabase, OwnedSession, type Explained, type SessionSurroundings } from "./ownedSession.ts";
import type { Cell } from "./engineSession.ts";
import type { SessionChange, SessionRequests, SessionState } from "./requests.ts";
import { Listeners, watchChanges } from "../watchState.ts";

/** How long the sessions may take to end with the program (ms). */
const longestAtEnd = 2000;
/** How long the window waits for the end of a session (ms). A distant server may take longer to stop its statement. */
const longestAnswer = 1000;

/** How long a change may wait for others (ms) before the window is told. */
const gathering = 40;

/** The most cells that the window gets in one answer. */
const mostCells = 100_000;
/** The most content that the window gets in one answer, in UTF-16 units or bytes. */
const mostAtOnce = 2_000_000;

export interface Sessions {
    handlers: Handlers<SessionRequests>;
    results: ResultStore;
    /** Opens a separate session for a part of the back end. The caller must close it. Refusals are explained. */
    open(
        connection: string,
        database?: string,
        signal?: AbortSignal,
        more?: Pick<Target, "takesSeveral" | "takesQuotedTexts">,
    ): Promise<BackendSession>;
    /** The state of the tabs' sessions, with the entries of their last runs. */
    standing(): Pick<SessionChange, "owner" | "state" | "entries">[];
    /** Returns the plans of a statement, from the session of a tab. */
    explain(owner: string, text: string, signal: AbortSignal): Promise<Explained>;
    /** Ends all sessions and removes their results. */
    end(): Promise<void>;
}

/** Stored for the next start, in case Pelquin is killed. */
type Noted = Record<string, SessionState>;

/** The sessions of all tabs, with what their runs have produced. `home` is the folder for all results. */
export function createSessions({
    processes,
    home,
    targetOf,
    refused = async () => false,
    restructured = () => {},
}: {
    processes: Processes;
    home: string;
    targetOf: SessionSurroundings["targetOf"];
    refused?: SessionSurroundings["refused"];
    restructured?: SessionSurroundings["restructured"];
}): Sessions {
    const sessions = new Map<string, OwnedSession>();
    /** Sessions that are still stopping their statement and disconnecting. */
    const endings = new Set<Promise<void>>();
    const changes = new Listeners<[SessionChange]>();
    /** For each session, the first entry that has changed since the window was last told. */
    const untold = new Map<string, number>();
    let telling: NodeJS.Timeout | undefined;
    let folder: ResultsFolder | undefined;
    let noted = "{}";
    const results = createResultStore(processes, () => prepare().path);

    /**
     * Must not be called before there is a window: until then this may be a second instance, which must not touch the files of the first.
     */
    function prepare(): ResultsFolder {
        if (!folder) {
            folder = openResultsFolder(home);
            processes.keepSpare();
            return folder;
        }
        try {
            if (folder.restore()) {
                noted = "";
            }
        } catch {
            // The session that can't write its rows there will report the reason.
        }
        return folder;
    }

    function note(): void {
        const open = [...sessions].filter(
            ([, { state }]) => state.server !== undefined && state.phase !== "none" && state.phase !== "lost",
        );
        const text = JSON.stringify(
            Object.fromEntries(
                open.map(
                    ([
                        owner,
                        {
                            state: { run, ...state },
                        },
                    ]) => [owner, { ...state, ...(run?.ms === undefined && run && { run }) }],
                ),
            ),
        );
        if (text !== noted) {
            noted = text;
            try {
                folder?.note(text);
            } catch {
                // If the disk is full, the only loss is that the next start can't show what was open.
            }
        }
    }

    function tell(): void {
        clearTimeout(telling);
        telling = undefined;
        for (const [owner, from] of untold) {
            const session = sessions.get(owner);
            if (session) {
                changes.tell({ owner, state: session.state, from, entries: session.entries.slice(from) });
            }
        }
        untold.clear();
        note();
    }

    function sessionOf(owner: string, initialState?: SessionState): OwnedSession {
        let session = sessions.get(owner);
        if (!session) {
            const changed = (from: number, now: boolean): void => {
                untold.set(owner, Math.min(from, untold.get(owner) ?? from));
                if (now) {
                    tell();
                } else {
                    telling ??= setTimeout(tell, gathering);
                }
            };
            session = new OwnedSession(
                { processes, results, folder: () => prepare().path, targetOf, refused, restructured, changed },
                initialState,
            );
            sessions.set(owner, session);
        }
        return session;
    }

    /** Shows the sessions that were open when Pelquin was killed as lost. */
    async function recall(): Promise<void> {
        for (const note of await prepare().foundNotes) {
            for (const [owner, state] of Object.entries(JSON.parse(note) as Noted)) {
                if (!sessions.has(owner)) {
                    const { connection, database, server } = state;
                    const why = `Pelquin didn't shut down properly. ${whatIsLost(state)}`;
                    sessionOf(owner, { connection, server, ...(database && { database }), phase: "lost", why, transaction: "none" });
                }
            }
        }
    }
    let recalled: Promise<void> | undefined;

    return {
        results,
        async open(connection, database, signal, more) {
            const target = await targetOf(connection);
            try {
                return await openBackendSession(processes, { ...inDatabase(target, database), ...more }, signal);
            } catch (error) {
                void refused(connection, error as Error, target);
                throw explainedFailure(target.connection.engine, error);
            }
        },
        standing: () => [...sessions].map(([owner, { state, entries }]) => ({ owner, state, entries })),
        explain: (owner, text, signal) => sessionOf(owner).explain(text, signal),
        handlers: {
            watch: watchChanges(
                () => [...sessions].map(([owner, { state, entries }]) => ({ owner, state, from: 0, entries })),
                changes,
                () => (recalled ??= recall().catch(() => {})),
            ),
            connect: (owner, connection, database, onlyReads) => sessionOf(owner).connect(connection, database, onlyReads),
            run: (owner, statements, goesOn) => sessionOf(owner).run(statements, goesOn),
            cancel: (owner) => sessions.get(owner)?.cancel() ?? true,
            async end(owner, forget) {
                const session = sessions.get(owner);
                if (!session) {
                    return;
                }
                if (forget) {
                    // Removed immediately, since a tab that is reopened in the meantime gets a new session.
                    sessions.delete(owner);
                }
                const ending = session.end().then(forget ? session.forget : undefined);
                endings.add(ending);
                const hasEnded = (): unknown => endings.delete(ending);
                ending.then(hasEnded, hasEnded);
                if (forget) {
                    changes.tell({ owner, state: session.state, from: 0, entries: [], isForgotten: true });
                }
                await Promise.race([ending, wait(longestAnswer, undefined, { ref: false })]);
            },
            rows(result, first, count, firstColumn, lastColumn) {
                const { columns, source } = results.get(result);
                const last = Math.min(lastColumn, columns.length - 1);
                const most = Math.floor(mostCells / Math.max(1, last - firstColumn + 1));
                return source.window(first, Math.min(count, most), firstColumn, last);
            },
            value: (result, row, column) => results.get(result).source.value(row, column),
            column(result, column, first, count) {
                const values: Cell[] = [];
                let length = 0;
                for (const [value = null] of results.get(result).source.rows(first, first + count, [column])) {
                    values.push(value);
                    length += value?.length ?? 0;
                    if (length > mostAtOnce) {
                        break;
                    }
                }
                return packValues(values);
            },
            arrange: { lasting: ({ signal }, result, order, filters) => results.arrange(result, order, filters, signal) },
            find: { lasting: ({ signal }, result, text, from, backwards) => results.find(result, text, from, backwards, signal) },
            text: {
                async lasting({ signal, send }, result, selection, form, withNames) {
                    const { copyText } = await import("../results-export/copyText.ts");
                    return results.readToEnd(result, (kept) => copyText(kept, selection, form, withNames, send, signal));
                },
            },
        },
        async end() {
            clearTimeout(telling);
            const ended = Promise.all([...[...sessions.values()].map((session) => session.end()), ...endings]);
            await Promise.race([ended, wait(longestAtEnd, undefined, { ref: false })]);
            sessions.clear();
            results.close();
            await folder?.remove();
        },
    };
}
