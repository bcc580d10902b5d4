import { planRun, type AskedVariable, type RunStep, type ScriptSurroundings } from "../../../language/console/consoleRun.ts";
import { chosenPieces, ScriptReader, type Extent } from "../../../language/reader/index.ts";
import { termsOf, type SavedConnection } from "../../../backend/connections/savedConnection.ts";
import { whatIsLost } from "../../../backend/sessions/lostSession.ts";
import type { SessionState } from "../../../backend/sessions/requests.ts";
import { connectionOf } from "../../connections/connectionStore.ts";
import type { ScriptNow } from "../../editor/editing.ts";
import { followPart, type Stretch } from "../../editor/stretches.ts";
import { isWholePath } from "../../files/paths.ts";
import { readLike } from "../../files/readLike.ts";
import { ask, askValues } from "../../pieces/questions.tsx";
import { tell } from "../../pieces/toasts.tsx";
import { realPlansOf } from "../../plan/runForPlans.ts";
import { connectSession, forgetSession, isRunning, runStatements, sessionOf } from "../../sessions/sessionStore.ts";
import { onTabClosed, useWorkspaceStore } from "../../stores/workspaceStore.ts";
import { showRun } from "./runMarks.ts";
import type { ScriptFile } from "./scriptFile.ts";
import { scriptStateOf } from "./scriptState.ts";
import type { ScriptState } from "./scriptTab.tsx";

/** The variables of each tab: what DEFINE, \set and similar commands have set, and the user's last answer to each question. */
const variables = new Map<string, Map<string, string>>();
const lastAnswers = new Map<string, string>();
onTabClosed(({ id }) => variables.delete(id));

async function askVariables(asked: AskedVariable[]): Promise<ReadonlyMap<string, string> | undefined> {
    const answers = await askValues({
        title: asked.length === 1 ? `What is the value of ${asked[0]!.name}?` : "What are the values of these variables?",
        stay: "Don't run",
        next: "Run",
        fields: asked.map(({ name, prompt, mayBeText, isSecret }) => ({
            name,
            label: prompt ?? name,
            value: isSecret ? undefined : lastAnswers.get(prompt ?? name),
            placeholder: mayBeText ? "It is plain text" : undefined,
            isSecret,
        })),
    });
    for (const { name, prompt, isSecret } of asked) {
        const value = isSecret ? undefined : answers?.get(name);
        if (value !== undefined) {
            lastAnswers.set(prompt ?? name, value);
        }
    }
    const isText = new Set(asked.filter(({ mayBeText }) => mayBeText).map(({ name }) => name));
    return answers && new Map([...answers].filter(([name, value]) => value !== "" || !isText.has(name)));
}

/** Returns the text of a script that another script calls. A relative path starts in the folder of the calling script. */
const readCalled =
    (caller: ScriptFile | undefined): ScriptSurroundings["read"] =>
    async (path, from) => {
        if (!isWholePath(path) && from === undefined) {
            throw new Error(
                `"${path}" is relative to the script that calls it, and this script has no file yet. Save it, or write the full path.`,
            );
        }
        return readLike(isWholePath(path) ? path : from!.replace(/[^/\\]*$/, () => path), caller?.format);
    };

/**
 * Returns why the tab needs a new session: the old one was lost, or the connection was edited and now has another server, login or right.
 */
function whyConnectAgain(state: SessionState, connection: SavedConnection | undefined): string | undefined {
    if (state.phase === "lost") {
        // After a failed attempt to connect, there was no session to lose.
        return state.server === undefined ? undefined : (state.why ?? "");
    }
    const isOutdated = state.phase === "idle" && connection?.id === state.connection && termsOf(connection!) !== state.terms;
    return isOutdated
        ? `The connection was changed, but this tab still has a session with the old settings. That session will be ended. ${whatIsLost(state)}`
        : undefined;
}

/** Whether the tab is still open and on the connection that the user saw when starting the script. Shows a message if it isn't. */
function isWhereStarted(tabId: string, { connection, database }: ScriptState): boolean {
    const now = scriptStateOf(tabId);
    const isSame = now?.connection === connection && now?.database === database;
    if (now && !isSame) {
        tell("Nothing has run, because the connection was changed in the meantime. Run it again to use the new one.", { failed: true });
    }
    return isSame;
}

/** The tabs whose script is about to run, perhaps after a question. Pressing F5 twice must not ask and run twice. */
const starting = new Set<string>();

/** Opens a session for a tab's first run. It replaces an old session only if the user agrees. */
export async function haveSession(tabId: string, started: ScriptState, aim = "run"): Promise<boolean> {
    if (!isWhereStarted(tabId, started)) {
        return false;
    }
    const { connection, database } = started;
    const { state } = sessionOf(tabId);
    const saved = connectionOf(connection);
    const why = whyConnectAgain(state, saved);
    if (why !== undefined) {
        const choice = await ask({
            title: `Connect to ${saved?.name ?? "the server"} again and ${aim}?`,
            text: why,
            stay: `Don't ${aim}`,
            choices: [{ id: "run", label: `Connect and ${aim}`, kind: "next" }],
        });
        if (choice !== "run") {
            return false;
        }
    }
    // While a distant server is being reached, the user may correct the script and run it again.
    starting.delete(tabId);
    const isConnected = why === undefined && state.phase === "idle" && state.connection === connection;
    return isConnected || ((await openFor(tabId, connection!, database)) && isWhereStarted(tabId, started));
}

const isOpen = (tabId: string): boolean => useWorkspaceStore.getState().getTab(tabId) !== undefined;

/** If the tab is closed in the meantime, the session is closed, too. */
async function openFor(tabId: string, connection: string, database: string | undefined): Promise<boolean> {
    const isConnected = await connectSession(tabId, connection, database);
    if (isConnected && !isOpen(tabId)) {
        await forgetSession(tabId);
        return false;
    }
    return isConnected;
}

/** A failure isn't reported if its cause is that the tab was closed. */
export function tellFailure(tabId: string, { message }: Error): void {
    if (isOpen(tabId)) {
        tell(message, { failed: true });
    }
}

/**
 * Returns the selection, or the given part of the script, as it goes to the server. Returns undefined if there is none (and shows a
 * message) or if the user cancels.
 */
export async function stepsOf(
    tabId: string,
    { connection, file }: ScriptState,
    what: Extent,
    now: ScriptNow | undefined,
): Promise<RunStep[] | undefined> {
    const engine = connectionOf(connection)?.engine;
    if (now === undefined) {
        // Running it later could run a selection that the user hasn't seen yet.
        tell("Nothing has run, because the script was still opening. Run it again.", { failed: true });
        return undefined;
    }
    const selection = now.selection ?? (what === "script" ? { start: 0, end: 0, cursor: 0, isOneOfSeveral: false } : undefined);
    if (selection === undefined || engine === undefined || isRunning(sessionOf(tabId).state)) {
        return undefined;
    }
    if (selection.isOneOfSeveral) {
        tell("Nothing has run, because several parts of the script are selected. Select only one.", { failed: true });
        return undefined;
    }
    const { text } = now;
    const { pieces, before } = chosenPieces(new ScriptReader(text, engine), selection, what);
    const own = variables.get(tabId) ?? new Map<string, string>();
    variables.set(tabId, own);
    const steps = await planRun(
        { text, engine, path: file?.path, pieces, before },
        {
            ask: askVariables,
            read: readCalled(file),
            variables: own,
            // Showing a plan runs nothing, so it needs no transaction.
            isInTransaction: what === "batch" || sessionOf(tabId).state.transaction !== "none",
        },
    );
    if (steps?.length === 0) {
        const isSelected = selection.end > selection.start;
        tell(
            isSelected
                ? "There is nothing to run in the selection."
                : what === "script"
                  ? "There is nothing to run."
                  : "There is no statement at the cursor.",
        );
        return undefined;
    }
    return steps;
}

/** Runs the selection, or else the statement at the cursor or the whole script. */
export async function runScript(
    tabId: string,
    state: ScriptState,
    what: "script" | "statement",
    now: ScriptNow | undefined,
): Promise<void> {
    if (starting.has(tabId)) {
        return;
    }
    starting.add(tabId);
    /** Tracked from the start, since the user may type while the session is being opened. */
    let stretches: Stretch[] = [];
    try {
        const steps = await stepsOf(tabId, state, what, now);
        stretches = steps?.map(({ span }) => followPart(tabId, span)) ?? [];
        const plans = steps && (await realPlansOf(steps, state));
        if (steps && plans && (await haveSession(tabId, state))) {
            await runStatements(
                tabId,
                steps.map(({ text, times, rows, database, goesOn, rollsBack, message }) => ({
                    text,
                    times,
                    rows,
                    database,
                    goesOn,
                    rollsBack,
                    message,
                    ...(database === undefined && plans),
                })),
            );
            showRun(tabId, {
                number: sessionOf(tabId).state.run!.number,
                stretches,
                placeOf: (statement, place) => steps[statement]!.offsetOf(place) - steps[statement]!.span.start,
            });
            stretches = [];
        }
    } catch (error) {
        tellFailure(tabId, error as Error);
    } finally {
        starting.delete(tabId);
        stretches.forEach((stretch) => stretch.release());
    }
}
