import { planRun, type AskedVariable, type RunStep } from "../../../language/console/consoleRun.ts";
import { ScriptReader, type Piece, type Span } from "../../../language/reader/index.ts";
import { connectionOf } from "../../connections/connectionStore.ts";
import type { ScriptNow } from "../../editor/editing.ts";
import type { ScriptSelection } from "../../editor/shownScripts.ts";
import { followPart } from "../../editor/stretches.ts";
import { fileRequests } from "../../files/fileRequests.ts";
import { isWholePath } from "../../files/paths.ts";
import { ask, askValues } from "../../pieces/questions.tsx";
import { tell } from "../../pieces/toasts.tsx";
import { realPlansOf } from "../../plan/runForPlans.ts";
import { connectSession, isRunning, runStatements, sessionOf } from "../../sessions/sessionStore.ts";
import { onTabClosed } from "../../stores/workspaceStore.ts";
import { showRun } from "./runMarks.ts";
import type { ScriptState } from "./scriptTab.tsx";

/** What DEFINE, \set and their kin have set in the runs of each tab, and what the user answered last. */
const variables = new Map<string, Map<string, string>>();
const lastAnswers = new Map<string, string>();
onTabClosed(({ id }) => variables.delete(id));

async function askVariables(asked: AskedVariable[]): Promise<ReadonlyMap<string, string> | undefined> {
    const answers = await askValues({
        title: asked.length === 1 ? `Which value has ${asked[0]!.name}?` : "Which values have these variables?",
        stay: "Don't run",
        next: "Run",
        fields: asked.map(({ name, prompt, isInString }) => ({
            name,
            label: prompt ?? name,
            value: lastAnswers.get(name),
            placeholder: isInString ? "It is mere text" : undefined,
        })),
    });
    answers?.forEach((value, name) => lastAnswers.set(name, value));
    const isText = new Set(asked.filter(({ isInString }) => isInString).map(({ name }) => name));
    return answers && new Map([...answers].filter(([name, value]) => value !== "" || !isText.has(name)));
}

/** The text of a script that another calls; it lies beside that one unless its path is whole. */
async function readCalled(path: string, from: string | undefined): Promise<{ text: string; path: string }> {
    if (!isWholePath(path) && from === undefined) {
        throw new Error(
            `"${path}" is sought beside the script that calls it, and this script has no file yet. Save it, or write the whole path.`,
        );
    }
    return fileRequests.readText(isWholePath(path) ? path : from!.replace(/[^/\\]*$/, path));
}

interface Chosen {
    /** What runs, and what stands above it. */
    pieces: Piece[];
    before: Piece[];
}

const inside = (piece: Piece, { start, end }: Span): boolean => piece.end > start && piece.start < end;

/** What runs unless something is selected. A batch is what SQL Server reads at once; elsewhere it is the statement. */
export type Extent = "script" | "batch" | "statement";

/** What the user means: the selection, the statement at the cursor, or all. */
function choose(reader: ScriptReader, selection: ScriptSelection | undefined, what: Extent): Chosen {
    const { start = 0, end = 0, cursor = 0 } = selection ?? {};
    const all = reader.pieces;
    if (end > start) {
        // A selection runs as it is, whatever it cuts off at its ends.
        const selected = new ScriptReader(reader.text.slice(0, end), reader.engine);
        return {
            pieces: selected.pieces.filter((piece) => inside(piece, { start, end })).map((piece) => cutStart(piece, start)),
            before: all.filter((piece) => piece.end <= start),
        };
    }
    if (what === "script") {
        return { pieces: all, before: [] };
    }
    const piece = what === "batch" ? reader.pieceAt(cursor) : reader.statementAt(cursor);
    return { pieces: piece ? [piece] : [], before: piece ? all.filter(({ end }) => end <= piece.start) : [] };
}

const cutStart = (piece: Piece, start: number): Piece => (piece.kind === "statement" && piece.start < start ? { ...piece, start } : piece);

/** A session is opened for a tab's first run, and in place of a lost one only when the user says so. */
export async function haveSession(tabId: string, { connection, database }: ScriptState, aim = "run"): Promise<boolean> {
    const { state } = sessionOf(tabId);
    const name = connectionOf(connection)?.name ?? "the server";
    if (state.phase === "lost") {
        const choice = await ask({
            title: `Connect to ${name} again and ${aim}?`,
            text: state.why,
            stay: `Don't ${aim}`,
            choices: [{ id: "run", label: `Connect and ${aim}`, kind: "next" }],
        });
        return choice === "run" && connectSession(tabId, connection!, database);
    }
    return state.phase === "idle" || connectSession(tabId, connection!, database);
}

/** The selection, or what else is meant, as it goes to the server. Nothing when there is none, which it tells, or the user gives up. */
export async function stepsOf(
    tabId: string,
    { connection, file }: ScriptState,
    what: Extent,
    now: ScriptNow | undefined,
): Promise<RunStep[] | undefined> {
    const engine = connectionOf(connection)?.engine;
    if (now === undefined || engine === undefined || isRunning(sessionOf(tabId).state)) {
        return undefined;
    }
    const { text, selection } = now;
    const { pieces, before } = choose(new ScriptReader(text, engine), selection, what);
    const own = variables.get(tabId) ?? new Map<string, string>();
    variables.set(tabId, own);
    const steps = await planRun(
        { text, engine, path: file?.path, pieces, before },
        { ask: askVariables, read: readCalled, variables: own },
    );
    if (steps?.length === 0) {
        tell(what === "script" ? "There is nothing to run." : "There is no statement at the cursor.");
        return undefined;
    }
    return steps;
}

/** Runs the selection, else the statement at the cursor or the whole script. */
export async function runScript(
    tabId: string,
    state: ScriptState,
    what: "script" | "statement",
    now: ScriptNow | undefined,
): Promise<void> {
    try {
        const steps = await stepsOf(tabId, state, what, now);
        const plans = steps && (await realPlansOf(steps, state));
        if (steps && plans && (await haveSession(tabId, state))) {
            const stretches = steps.map(({ span }) => followPart(tabId, span));
            await runStatements(
                tabId,
                steps.map(({ text, times, rows, goesOn, message }) => ({ text, times, rows, goesOn, message, ...plans })),
            );
            showRun(tabId, {
                number: sessionOf(tabId).state.run!.number,
                stretches,
                placeOf: (statement, place) => steps[statement]!.offsetOf(place) - steps[statement]!.span.start,
            });
        }
    } catch (error) {
        tell((error as Error).message, { failed: true });
    }
}
